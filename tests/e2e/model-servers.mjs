// Stands in for services that run language models: the local model server in its own way, or one that speaks the
// common cloud protocol under "/v1".
//
//   const models = await startModels(t, { local: true, models: ['small'] });
//   models.answer({ pieces: ['Да', '.'], pause: 10 }, { status: 429 });   // for the next requests, in their order
//   models.requests                                                       // {method, path, headers, body}
//
// An answer may hold: status and body instead of a stream; reasoning, pieces (texts) and pause (ms between them); wait
// (ms before anything is sent); finish ("stop", "length"); then one of cut (the connection breaks), stall (it stays open
// in silence) or error (the service's own message); hold (a promise that the end waits for).
//
// With a context (tokens of three bytes) texts may be too long. Then the server, as its manner is, "refuses", "is silent"
// (ends a stream without a word, and refuses only plain requests) or "cuts" the text, which only its count of tokens shows.
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const READY = { pieces: ['Готовый ', 'ответ.'] };

const toJson = (value) => `${JSON.stringify(value)}\n`;
const toEvent = (value) => `data: ${JSON.stringify(value)}\n\n`;

const LOCAL = {
  listing: '/api/tags',
  list: (models) => ({ models: models.map((name) => ({ name, size: 3_000_000_000 })) }),
  chat: '/api/chat',
  type: 'application/x-ndjson',
  whole: (text, finish) => ({ message: { content: text }, done: true, done_reason: finish, prompt_eval_count: 7 }),
  thought: (text) => toJson({ message: { thinking: text } }),
  piece: (text) => toJson({ message: { content: text } }),
  error: (text) => toJson({ error: text }),
  end: (finish) => toJson({ message: { content: '' }, done: true, done_reason: finish, prompt_eval_count: 7 }),
};

const CLOUD = {
  listing: '/v1/models',
  list: (models) => ({ data: models.map((id) => ({ id })) }),
  chat: '/v1/chat/completions',
  type: 'text/event-stream',
  whole: (text, finish, tokens = 7) => ({
    choices: [{ message: { content: text }, finish_reason: finish }], usage: { prompt_tokens: tokens },
  }),
  thought: (text) => toEvent({ choices: [{ delta: { reasoning: text } }] }),
  piece: (text) => toEvent({ choices: [{ delta: { content: text } }] }),
  error: (text) => toEvent({ error: { message: text } }),
  end: (finish, tokens = 7) => `${toEvent({ choices: [{ delta: {}, finish_reason: finish }] })}${
    toEvent({ choices: [], usage: { prompt_tokens: tokens } })}data: [DONE]\n\n`,
};

const TOO_LONG = { status: 400, body: { error: { code: 'context_length_exceeded', message: 'Please reduce the length' } } };

function answerTo(server, { messages, stream: streams }) {
  const tokens = Math.ceil(Buffer.byteLength(messages.map(({ content }) => content).join('')) / 3);
  if (tokens > server.context && server.manner !== 'cuts') {
    return streams && server.manner === 'is silent' ? { silent: true } : TOO_LONG;
  }
  const said = server.says && { pieces: [server.says(messages)] };
  return { tokens: Math.min(tokens, server.context || Infinity), ...server.answers.shift() || said || READY };
}

async function stream(reply, talk, { reasoning = [], pieces = [], pause = 0, hold, finish = 'stop', cut, stall, error, silent, tokens }) {
  reply.writeHead(200, { 'content-type': talk.type }).flushHeaders();
  if (silent) return void reply.end();
  const start = Date.now();
  const parts = [...reasoning.map(talk.thought), ...pieces.map(talk.piece)];
  for (let i = 0; i < parts.length && !reply.destroyed; i += 1) {
    reply.write(parts[i]);
    const ahead = start + (i + 1) * pause - Date.now();  // keeps the pace whatever a step takes
    if (ahead > 0) await sleep(ahead);
  }
  await hold;
  if (stall) return;
  if (cut) {
    await sleep(20);  // what was written must have left
    reply.destroy();
    return;
  }
  reply.end(error ? talk.error(error) : talk.end(finish, tokens));
}

async function chat(reply, talk, request, answer) {
  if (answer.wait) await sleep(answer.wait);
  if (answer.status) reply.writeHead(answer.status, answer.headers).end(toJson(answer.body ?? {}));
  else if (request.body.stream) await stream(reply, talk, answer);
  else if (!answer.stall) reply.end(toJson(talk.whole((answer.pieces || []).join(''), answer.finish || 'stop', answer.tokens)));
}

/** A download in ten steps; `models` gets its name at the end. */
async function pull(reply, { model }, server) {
  if (server.pulls[model] === undefined) {
    reply.end(toJson({ error: 'pull model manifest: file does not exist' }));
    return;
  }
  const total = 2_497_293_803;
  reply.write(toJson({ status: 'pulling manifest' }));
  for (let step = 1; step <= 10; step += 1) {
    await sleep(server.pulls[model]);
    if (server.cutsPull && step === 5) return void reply.destroy();
    reply.write(toJson({ status: 'pulling 3e4cb1417446', total, completed: Math.round(total * step / 10) }));
  }
  server.models.push(model);
  reply.end(toJson({ status: 'success' }));
}

async function serve(server, talk, request, reply) {
  let text = '';
  for await (const piece of request) text += piece;
  const { method, headers } = request;
  const path = request.url.replace(/^\/api(?=\/v1)/, '');  // the gateways' paths differ
  const seen = { method, path, headers, body: text && JSON.parse(text) };
  server.requests.push(seen);
  if (server.key && headers.authorization !== `Bearer ${server.key}`) {
    return reply.writeHead(401).end(toJson({ error: { message: 'Incorrect API key provided' } }));
  }
  if (path === talk.listing) return reply.end(toJson(talk.list(server.models)));
  if (path === talk.chat) return chat(reply, talk, seen, answerTo(server, seen.body));
  if (path === '/v1/balance' && server.balance) return reply.end(toJson(server.balance));
  if (path === '/api/pull') return pull(reply, seen.body, server);
  if (path === '/api/delete') {
    const at = server.models.indexOf(seen.body.model);
    if (at >= 0) server.models.splice(at, 1);
    return reply.writeHead(at < 0 ? 404 : 200).end();
  }
  return reply.writeHead(404).end();
}

function ownFolder(t) {
  const folder = mkdtempSync(join(tmpdir(), 'korvel-models-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/**
 * key: the only one that is let in; balance: what the service tells of it; pulls: name → ms for each tenth of its
 * download; port: 0 takes a free one. `env` makes the program take this server for both gateways. `says` may be set: it
 * makes the answers to messages that none was given for.
 */
export async function startModels(t, { local = false, models = ['small', 'large'], key, balance, pulls = {}, port = 0 } = {}) {
  const server = { models: [...models], key, balance, pulls, requests: [], answers: [] };
  const listener = createServer((request, reply) => serve(server, local ? LOCAL : CLOUD, request, reply));
  await new Promise((done) => { listener.listen(port, '127.0.0.1', done); });
  const stop = () => {
    listener.close();
    listener.closeAllConnections();
  };
  t.after(stop);
  const host = `http://127.0.0.1:${listener.address().port}`;
  const endpoints = join(ownFolder(t), 'endpoints.json');
  writeFileSync(endpoints, JSON.stringify({ polza: host, proxyapi: host }));
  return Object.assign(server, {
    host,
    stop,
    env: { KORVEL_ENDPOINTS: endpoints },
    address: local ? host : `${host}/v1`,
    answer: (...answers) => server.answers.push(...answers),
    chats: () => server.requests.filter(({ path }) => path === (local ? LOCAL : CLOUD).chat).map(({ body }) => body),
  });
}

/** A folder for the search path with the local server's program: it only notes that it was started, and where, and stays. */
export function installServer(t) {
  const folder = ownFolder(t);
  const program = join(folder, 'ollama');
  writeFileSync(program, `#!/bin/sh\necho "$* $OLLAMA_HOST" >>${folder}/starts\nexec sleep 3600\n`);
  chmodSync(program, 0o755);
  return folder;
}
