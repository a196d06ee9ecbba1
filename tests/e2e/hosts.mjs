// Stands in for the model host and the code host.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * files: path → content; other paths answer 404. Until the promise `hold` is kept, a file stops half-way, so that its
 * progress can be watched. `values` are further values of the build, like the place of a model. Gives the environment
 * for the program.
 */
export async function startHosts(t, files, { hold, values = {} } = {}) {
  const server = createServer(async (request, reply) => {
    const body = files[request.url];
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
