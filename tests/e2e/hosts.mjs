// Stands in for the model host and the code host.
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const SEGMENTATION = '/onnx-community/pyannote-segmentation-3.0/resolve/733a93b6473d019a773298e08cefa686894b1854/onnx/model.onnx';
const EMBEDDERS = '/k2-fsa/sherpa-onnx/releases/download/speaker-recongition-models/';

/** The `files` and `values` with which the hosts offer the speaker models of a folder of models. */
export function speakerModels(models) {
  const model = (name) => readFileSync(join(models, 'diarization', name));
  const embedders = ['3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx', 'wespeaker_en_voxceleb_resnet34_LM.onnx'];
  const files = { [SEGMENTATION]: model('segmentation-3.0.onnx'), ...Object.fromEntries(embedders.map((name) => [EMBEDDERS + name, model(name)])) };
  return { files, values: { segmentation_sha256: createHash('sha256').update(files[SEGMENTATION]).digest('hex') } };
}

/**
 * files: path → content; other paths answer 404. Until the promise `hold` is kept, a file stops half-way, so that its
 * progress can be watched. `values` are further values of the build, like the place of a model. Gives the environment
 * for the program.
 */
export async function startHosts(t, files, { hold, values = {} } = {}) {
  const server = createServer(async (request, reply) => {
    const body = await files[request.url];
    if (body === undefined) return reply.writeHead(404).end();
    const bytes = Buffer.from(body);
    reply.writeHead(200, { 'content-length': bytes.length });
    const half = bytes.length >> 1;
    reply.write(bytes.subarray(0, half));
    await hold;
    return reply.end(bytes.subarray(half));
  });
  await new Promise((done) => { server.listen(0, '127.0.0.1', done); });
  const host = `http://127.0.0.1:${server.address().port}`;
  const folder = mkdtempSync(join(tmpdir(), 'korvel-hosts-'));
  const endpoints = join(folder, 'endpoints.json');
  writeFileSync(endpoints, JSON.stringify({ model_host: host, code_host: host, ...values }));
  t.after(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  return { KORVEL_ENDPOINTS: endpoints };
}
