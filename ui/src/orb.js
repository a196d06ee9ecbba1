// The dictation orb: a small WebGL 1 drawing that moves with the voice.
// createOrb(host) gives { setAmp, setShape, setState, setActive, setTune, destroy }, or null without WebGL.
import { linkProgram } from './webgl.js';

export const TUNE = {
  wave: .5, speed: .5, glow: 1.3, react: 1, rush: 6, waveRush: .5, glowRush: .5, grow: .2, soft: .1, round: .35,
  flashRise: .15, flashFall: 4, flashMix: .34, flashGlow: .2, waveSpeed: 1, waveRushSpeed: 12, waveGlow: .8, waveGlowRush: .8,
  fillIdle: .4, fillRush: .22, sizeIdle: .6, sizeTalk: .8, curve: .9, mid: .8, ratio: .96, attack: .07, release: .035,
  cLow: '#27a2de', cMid: '#4cc2e9', cDeep: '#073c4f', cDone: '#5ff778',
  w0: '#474bb8', w1: '#4e91e9', w2: '#4cc2e9', w3: '#72eecf',
};
export const BANDS = 24;
const COLORS = Object.keys(TUNE).filter(key => typeof TUNE[key] === 'string');
const NUMBERS = Object.keys(TUNE).filter(key => !COLORS.includes(key));

const VERTEX = 'attribute vec2 at; void main(){ gl_Position = vec4(at, 0., 1.); }';

const FRAGMENT = `
#ifdef GL_FRAGMENT_PRECISION_HIGH
precision highp float;
#else
precision mediump float;
#endif
#define PI 3.14159265
uniform vec2 size;
uniform float phase, amp, state, flash, tremor, turn, linePhase;
uniform float ${NUMBERS.map(k => 't_' + k).join(', ')};
uniform vec3 ${COLORS.join(', ')};
uniform sampler2D bands;

float band(float u) { return texture2D(bands, vec2(u, .5)).r; }
float around(float u) { return band(1. - abs(1. - abs(u))); }   // both halves mirror each other: no crease where they meet

vec3 spread(vec3 p) {
  p = vec3(dot(p, vec3(127.1, 311.7, 74.7)), dot(p, vec3(269.5, 183.3, 246.1)), dot(p, vec3(113.5, 271.9, 124.6)));
  return fract(sin(p) * 43758.5453) * 2. - 1.;
}
float noise(vec3 p) {                                    // 3-D simplex noise, about -1..1
  vec3 i = floor(p + dot(p, vec3(1. / 3.))), a = p - i + dot(i, vec3(1. / 6.));
  vec3 e = step(a.yzx, a), i1 = e * (1. - e.zxy), i2 = 1. - e.zxy * (1. - e);
  vec3 b = a - i1 + 1. / 6., c = a - i2 + 1. / 3., d = a - .5;
  vec4 w = max(.6 - vec4(dot(a, a), dot(b, b), dot(c, c), dot(d, d)), 0.);
  w *= w;
  return 52. * dot(w * w, vec4(dot(spread(i), a), dot(spread(i + i1), b), dot(spread(i + i2), c), dot(spread(i + 1.), d)));
}

// One inner line: x runs from -0.72 to 0.72, its height follows two neighbouring bands.
float line(vec2 q, float f, out float level) {
  level = (band(f * .82 + .06) + band(f * .82 + .14)) * .5 * t_react;
  float taper = abs(q.x) < .72 ? pow(cos(q.x / .72 * PI * .5), 2.) : 0.;
  float pace = linePhase * (.38 + .2 * f), ripple = 4. + 5. * f;
  float swell = .75 + .25 * sin(linePhase * .21 + f * 5.);
  float y = sin(q.x * ripple + pace + f * 2.1) + .35 * sin(q.x * ripple * 2.1 - pace * 1.3 + f * 4.);
  y *= (.055 * t_wave + t_waveRush * level) * taper * swell;
  float thick = .045 + .02 * (1. - amp), away = abs(q.y - y);
  float core = smoothstep(thick * .85, thick * .1, away), halo = exp(-away * away / (thick * thick * 6.));
  return (core * .85 + halo * .3) * smoothstep(0., .35, taper);
}

void main() {
  float talk = clamp(amp * t_react, 0., 1.);
  vec2 q = (gl_FragCoord.xy * 2. - size) / min(size.x, size.y) / mix(t_sizeIdle, t_sizeTalk, talk);

  vec2 p = mat2(cos(turn), -sin(turn), sin(turn), cos(turn)) * q;
  p += tremor * .09 * vec2(sin(10. * p.y + phase), sin(10. * p.x + phase));

  float u = abs(atan(p.y, p.x)) / PI;
  float near = .12 * (around(u - t_soft) + around(u + t_soft)) + .24 * (around(u - t_soft * .5) + around(u + t_soft * .5)) + .28 * around(u);
  float lvl = mix(near * t_react, talk, t_round);
  p /= 1. + t_grow * lvl;
  q /= 1. + t_grow * lvl;
  float r = length(p), ang = atan(p.y, p.x);

  // Shell: light gathers at a wobbling rim and fades inwards; a slow highlight wanders along it.
  float n = noise(vec3(p * .65, phase * .5)) * .5 + .5;
  float rim = mix(mix(.32, 1., .54), mix(.62, 1., .68), n);
  float off = abs(r - rim);
  float light = smoothstep(rim * 1.06, rim, r) / (1. + mix(5., 10., talk) * off);
  vec2 spot = vec2(cos(-.07 * phase), sin(-.07 * phase)) * rim;
  float far = dot(p - spot, p - spot);
  float shine = (.08 + .45 * amp) * 2.6 / (1. + 9. * far) / (1. + 20. * off);
  float edge = smoothstep(1., mix(.9, .62, clamp(amp * 1.6, 0., 1.)), r);
  float hollow = smoothstep(.32, .72, r);
  vec3 tint = mix(cLow, cMid, .5 + .5 * cos(ang + phase * .35));
  vec3 shell = (mix(cDeep, tint, light) + shine) * edge * hollow * exp(-9. * max(r - rim, 0.));
  float bright = max(max(shell.r, shell.g), shell.b);
  vec3 shellColor = shell / max(bright, .0001);
  float shellA = clamp(bright * t_glow * (.62 + t_glowRush * amp + .35 * lvl), 0., 1.);

  // Body.
  float bodyA = smoothstep(.98, .06, r) * (t_fillIdle + t_fillRush * talk);
  vec3 color = mix(cDeep, cMid, .68 + .25 * talk);
  color = mix(color, shellColor, shellA);

  // Inner lines, one over the other.
  float mask = smoothstep(.9, .2, length(q)), lines = 0., level, a;
  for (int s = 0; s < 4; s++) {
    float f = float(s) / 3.;
    a = line(q, f, level) * mask;
    a = clamp(a * t_waveGlow * (.85 + .35 * level) * (1. + t_waveGlowRush * amp), 0., 1.);
    color = mix(color, s == 0 ? w0 : s == 1 ? w1 : s == 2 ? w2 : w3, a);
    lines = lines + a * (1. - lines);
  }
  float alpha = clamp(bodyA + shellA * .95 + lines, 0., 1.);

  color = mix(color, cDone, flash * t_flashMix);
  alpha = clamp(alpha + flash * t_flashGlow * smoothstep(1., .8, r), 0., 1.);
  if (state > 1.5) color = mix(color, vec3(1., .52, .5), .85);
  gl_FragColor = alpha > .002 ? vec4(color * alpha, alpha) : vec4(0.);   // premultiplied: WebKitGTK mixes the other kind wrongly
}`;

const clamp01 = v => Math.min(1, Math.max(0, v || 0));
const rgb = hex => [1, 3, 5].map(i => parseInt(hex.slice(i, i + 2), 16) / 255);

export function createOrb(host) {
  const canvas = document.createElement('canvas');
  const gl = canvas.getContext('webgl', { alpha: true, antialias: false, depth: false });   // the shader draws its own soft edge
  const program = gl && linkProgram(gl, 'orb', VERTEX, FRAGMENT);
  if (!program) return null;
  host.append(canvas);

  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);   // one triangle covers everything
  gl.enableVertexAttribArray(0);
  gl.vertexAttribPointer(gl.getAttribLocation(program, 'at'), 2, gl.FLOAT, false, 0, 0);
  gl.disable(gl.BLEND);                                          // one layer on nothing: blending would square its opacity
  gl.clearColor(0, 0, 0, 0);
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
  for (const [key, value] of [['MIN_FILTER', 'LINEAR'], ['MAG_FILTER', 'LINEAR'], ['WRAP_S', 'CLAMP_TO_EDGE'], ['WRAP_T', 'CLAMP_TO_EDGE']])
    gl.texParameteri(gl.TEXTURE_2D, gl['TEXTURE_' + key], gl[value]);

  const places = {};
  const set = (name, ...v) => gl['uniform' + v.length + 'f'](places[name] ??= gl.getUniformLocation(program, name), ...v);
  const tune = {};
  function setTune(values) {
    Object.assign(tune, values);
    for (const key of NUMBERS) set('t_' + key, tune[key]);
    for (const key of COLORS) set(key, ...rgb(tune[key]));
  }
  setTune(TUNE);

  const soft = document.documentElement.classList.contains('soft');   // no graphics card: 30 frames a second are enough
  const want = { amp: 0, bands: new Array(BANDS).fill(0) }, shown = { amp: 0, bands: new Array(BANDS).fill(0) };
  const bytes = new Uint8Array(BANDS);
  let state = 0, doneAt = 0, active = true, lost = false, last = 0, frame = 0;
  let phase = 0, linePhase = 0, turn = 0;

  // Quiet speech is lifted, loud speech compressed; silence stays exactly 0.
  const norm = v => {
    if (v <= 0) return 0;
    const x = Math.min(v, 1) ** tune.curve;
    return Math.min(1, x > tune.mid ? tune.mid + (x - tune.mid) * tune.ratio : x);
  };

  function draw(now) {
    frame = active && !lost ? requestAnimationFrame(draw) : 0;
    if (!frame) return;
    if (soft && now - last < 30) return;
    const dt = Math.min((now - last) / 1000, .1);
    last = now;

    const frames = dt * 60, up = 1 - (1 - tune.attack) ** frames, down = 1 - (1 - tune.release) ** frames;
    const ease = (cur, to) => cur + (to - cur) * (to > cur ? up : down);
    shown.amp = ease(shown.amp, norm(want.amp));
    for (let i = 0; i < BANDS; i++) {
      shown.bands[i] = ease(shown.bands[i], norm(want.bands[i]));
      bytes[i] = Math.round(clamp01(shown.bands[i]) * 255);
    }
    const pace = 1 + (tune.rush - 1) * shown.amp;
    phase += dt * tune.speed * pace;
    linePhase += dt * tune.waveSpeed * (1 + (tune.waveRushSpeed - 1) * shown.amp);
    turn += dt * .09 * pace;
    const t = (now - doneAt) / 1000;
    const flash = state === 1 ? Math.min(Math.max(t, 0) / tune.flashRise, 1) * Math.exp(-Math.max(t - tune.flashRise, 0) * tune.flashFall) : 0;

    const dpr = Math.min(devicePixelRatio || 1, 2), w = Math.round(host.clientWidth * dpr), h = Math.round(host.clientHeight * dpr);
    if (canvas.width !== w || canvas.height !== h) { canvas.width = w; canvas.height = h; gl.viewport(0, 0, w, h); }
    gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.LUMINANCE, BANDS, 1, 0, gl.LUMINANCE, gl.UNSIGNED_BYTE, bytes);
    set('size', w, h); set('phase', phase); set('amp', shown.amp); set('state', state); set('flash', flash);
    set('tremor', Math.min(shown.amp * 1.6, 1) * .22); set('turn', turn); set('linePhase', linePhase);
    gl.clear(gl.COLOR_BUFFER_BIT);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }
  canvas.addEventListener('webglcontextlost', () => { lost = true; canvas.remove(); host.classList.remove('shader'); });   // the plain ball takes over
  frame = requestAnimationFrame(draw);

  return {
    setAmp: v => { want.amp = clamp01(v); },
    setShape: list => {
      if (list?.length) for (let i = 0; i < BANDS; i++) want.bands[i] = clamp01(list[Math.min(i, list.length - 1)]);
    },
    setState: name => {
      const next = name === 'done' ? 1 : name === 'failed' ? 2 : 0;
      if (next === 1 && state !== 1) doneAt = performance.now();
      state = next;
    },
    setActive: on => {
      active = on;
      if (on) frame ||= requestAnimationFrame(draw);
    },
    setTune,
    destroy: () => { lost = true; cancelAnimationFrame(frame); canvas.remove(); },
  };
}
