// Stands in for the model host and the code host.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const PIECES = 5;

/**
 * files: path → content; other paths answer 404. `pause` stretches each file over five pieces, so that its progress can
 * be watched. `values` are further values of the build, like the place of a model. Gives the environment for the program.
 */
export async function startHosts(t, files, { pause = 0, values = {} } = {}) {
  const server = createServer(async (request, reply) => {
    const body = files[request.url];
    if (body === undefined) return reply.writeHead(404).end();
    const bytes = Buffer.from(body);
    reply.writeHead(200, { 'content-length': bytes.length });
    const size = Math.ceil(bytes.length / PIECES);
    for (let at = 0; pause && at < bytes.length; at += size) {
      reply.write(bytes.subarray(at, at + size));
      await sleep(pause);
    }
    return reply.end(pause ? undefined : bytes);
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
