// A browser with a WebRTC call to itself.
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// It sends the microphone one way and, once "/voice" is answered, the other side's voice back, again and again.
const MEETING = `<script type="module">
  const [near, far, context] = [new RTCPeerConnection(), new RTCPeerConnection(), new AudioContext()];
  const mouth = context.createMediaStreamDestination();
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: { autoGainControl: false } });
  near.addTrack(microphone.getTracks()[0]);
  far.addTrack(mouth.stream.getTracks()[0]);
  near.ontrack = ({ track }) => Object.assign(window.speaker = new Audio(), { srcObject: new MediaStream([track]) }).play();
  near.onicecandidate = ({ candidate }) => candidate && far.addIceCandidate(candidate);
  far.onicecandidate = ({ candidate }) => candidate && near.addIceCandidate(candidate);
  await near.setLocalDescription();
  await far.setRemoteDescription(near.localDescription);
  await far.setLocalDescription();
  await near.setRemoteDescription(far.localDescription);
  const voice = await context.decodeAudioData(await (await fetch('/voice')).arrayBuffer());
  setInterval(() => {
    const saying = new AudioBufferSourceNode(context, { buffer: voice });
    saying.connect(mouth);
    saying.start();
  }, 5500);
</script>`;

/** `voice` is a sound file of at most five seconds. Gives the function that hangs up. */
export async function joinMeeting(t, voice) {
  const server = createServer((request, response) => {
    if (request.url === '/voice') response.end(readFileSync(voice));
    else response.writeHead(200, { 'content-type': 'text/html' }).end(MEETING);
  });
  await new Promise((listening) => { server.listen(0, '127.0.0.1', listening); });
  const profile = mkdtempSync(join(tmpdir(), 'korvel-browser-'));  // goes with the session
  const browser = spawn('chromium', ['--headless=new', '--no-sandbox', '--disable-gpu', `--user-data-dir=${profile}`,
    '--use-fake-ui-for-media-stream', '--autoplay-policy=no-user-gesture-required', '--allow-loopback-in-peer-connection',
    '--password-store=basic', '--remote-debugging-port=0', `http://127.0.0.1:${server.address().port}/`], { stdio: 'ignore', detached: true });
  let over = false;
  const leave = () => {
    if (!over) process.kill(-browser.pid, 'SIGKILL');
    over = true;
    server.close();
  };
  t.after(leave);
  return leave;
}
