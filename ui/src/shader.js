// The slow aurora behind every screen: a fragment shader where a graphics card draws it, one still
// picture of the same aurora where the processor would have to.
import { Component, createRef, html } from './util.js';
import { linkProgram } from './webgl.js';

const FRAME_MS = 50;            // at most 20 frames a second
const SLEEP_MS = 40;            // between two of them the page isn't woken for every frame of the screen
const MAX_STEP_MS = 100;        // after a pause the picture goes on from where it stopped
const MAX_PIXEL_RATIO = 1.25;   // a soft background gains nothing from more
const RESTORE_MS = 5000;
const TIME_SCALE = 0.512;
const START_MS = 187500;        // the moment the still picture shows
const START_DELAY_MS = 250;     // the window is there before its background moves
const PROBES = 3;               // first frames that are timed
const SLOW_FRAME_MS = 8;
const SOFTWARE = /swiftshader|software|llvmpipe|basic render/i;

const VERTEX = 'attribute vec2 a_pos; void main() { gl_Position = vec4(a_pos, 0.0, 1.0); }';

// Curtains of fractal noise through five teal colours, then contrast, a turn of the hue and fine grain against banding.
const FRAGMENT = `
#ifdef GL_FRAGMENT_PRECISION_HIGH
precision highp float;
#define WRAP(x) (x)
#else
precision mediump float;
#define WRAP(x) mod(x, 31.0)
#endif
uniform vec2 u_size;
uniform float u_time;
const float SEED = 6099.0;

float hash(vec2 p) {
  p = fract(WRAP(p) * vec2(234.34, 435.345));
  p += dot(p, p + 34.23);
  return fract(p.x * p.y);
}
float grain(vec2 p) {
  vec3 q = fract(vec3(p.xyx) * 0.1031);
  q += dot(q, q.yzx + 33.33);
  return fract((q.x + q.y) * q.z);
}
float noise(vec2 p) {
  vec2 i = floor(p);
  vec2 f = fract(p);
  f = f * f * (3.0 - 2.0 * f);
  return mix(mix(hash(i), hash(i + vec2(1.0, 0.0)), f.x), mix(hash(i + vec2(0.0, 1.0)), hash(i + vec2(1.0, 1.0)), f.x), f.y);
}
float fractal(vec2 p) {
  float sum = 0.0;
  float amplitude = 0.5;
  for (int octave = 0; octave < 5; octave++) {
    sum += amplitude * noise(p);
    p = p * 2.03 + vec2(17.0, 9.2);
    amplitude *= 0.5;
  }
  return sum;
}
vec3 palette(float x) {
  float f = clamp(x, 0.0, 1.0) * 4.0;
  vec3 c = vec3(0.012, 0.110, 0.149);
  c = mix(c, vec3(0.055, 0.290, 0.400), smoothstep(0.0, 1.0, f));
  c = mix(c, vec3(0.078, 0.431, 0.549), smoothstep(0.0, 1.0, f - 1.0));
  c = mix(c, vec3(0.110, 0.576, 0.690), smoothstep(0.0, 1.0, f - 2.0));
  return mix(c, vec3(0.243, 0.659, 0.769), smoothstep(0.0, 1.0, f - 3.0));
}
vec3 turnHue(vec3 c, float angle) {
  float y = dot(c, vec3(0.299, 0.587, 0.114));
  float i = dot(c, vec3(0.596, -0.274, -0.322));
  float q = dot(c, vec3(0.211, -0.523, 0.312));
  float i2 = i * cos(angle) - q * sin(angle);
  float q2 = i * sin(angle) + q * cos(angle);
  return vec3(y + 0.956 * i2 + 0.621 * q2, y - 0.272 * i2 - 0.647 * q2, y - 1.106 * i2 + 1.703 * q2);
}
void main() {
  vec2 p = (gl_FragCoord.xy - 0.5 * u_size) / min(u_size.x, u_size.y) * 0.9;
  float curtain = fractal(vec2(p.x * 2.0 + u_time * 0.15, p.y * 0.6 - u_time * 0.05) + SEED);
  float band = fractal(vec2(p.x * 3.5 - u_time * 0.1, curtain * 2.0));
  float glow = smoothstep(0.15, 0.85, band) * (1.0 - abs(p.y) * 0.7);
  vec3 c = (palette(glow) - 0.5) * 1.6 + 0.5;
  c = turnHue(c, 0.12) + (grain(gl_FragCoord.xy + vec2(SEED * 17.0, SEED * 31.0)) - 0.5) * 0.03;
  gl_FragColor = vec4(clamp(c, 0.0, 1.0), 1.0);
}`;

const DRIFT = ['none', 'translate(-2%, 1%) scale(1.08)', 'translate(1.5%, -1%) scale(1.06)', 'none']
  .map((transform) => ({ transform, easing: 'ease-in-out' }));

function rendererName(gl) {
  const info = gl.getExtension('WEBGL_debug_renderer_info');
  return String(gl.getParameter(info ? info.UNMASKED_RENDERER_WEBGL : gl.RENDERER) || '');
}

export class AuroraCanvas extends Component {
  constructor(props) {
    super(props);
    this.canvas = createRef();
    this.state = { light: false };
    this.elapsed = START_MS;
    this.drawnAt = 0;
    this.calm = matchMedia('(prefers-reduced-motion: reduce)');
    this.tick = this.tick.bind(this);
    this.resize = this.resize.bind(this);
    this.onLost = this.onLost.bind(this);
    this.onRestored = this.onRestored.bind(this);
    this.wake = this.wake.bind(this);
  }

  componentDidMount() {
    document.addEventListener('visibilitychange', this.wake);
    this.calm.addEventListener('change', this.wake);
    this.starting = setTimeout(() => {
      this.start();
      if (this.props.paused) this.startDrift();
    }, START_DELAY_MS);
  }

  componentDidUpdate(before) {
    this.wake();
    if (before.paused === this.props.paused) return;
    if (this.props.paused) this.startDrift();
    else this.settle();
  }

  componentWillUnmount() {
    document.removeEventListener('visibilitychange', this.wake);
    this.calm.removeEventListener('change', this.wake);
    this.canvas.current?.removeEventListener('webglcontextrestored', this.onRestored);
    clearTimeout(this.starting);
    clearTimeout(this.lostTimer);
    this.drift?.cancel();
    this.settling?.cancel();
    this.stop();
    document.documentElement.classList.remove('plain-glass');
  }

  // ---- the shader ----------------------------------------------------------------------------

  start() {
    const canvas = this.canvas.current;
    if (!canvas || this.gl || /[?&]noaurora/.test(window.location.search)) return;
    const options = {
      alpha: true, antialias: false, depth: false, stencil: false, preserveDrawingBuffer: false, powerPreference: 'low-power',
    };
    const gl = canvas.getContext('webgl', options) || canvas.getContext('experimental-webgl', options);
    if (!gl) {
      this.lighten('WebGL недоступен');
      return;
    }
    const renderer = rendererName(gl);
    if (SOFTWARE.test(renderer)) {
      this.lighten(renderer);
      return;
    }
    this.gl = gl;
    canvas.addEventListener('webglcontextlost', this.onLost);
    canvas.addEventListener('webglcontextrestored', this.onRestored);
    const program = linkProgram(gl, 'аврора', VERTEX, FRAGMENT);
    if (!program) return;
    gl.useProgram(program);
    gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
    gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
    const position = gl.getAttribLocation(program, 'a_pos');
    gl.enableVertexAttribArray(position);
    gl.vertexAttribPointer(position, 2, gl.FLOAT, false, 0, 0);
    this.size = gl.getUniformLocation(program, 'u_size');
    this.time = gl.getUniformLocation(program, 'u_time');
    this.resize();
    const frameTime = this.frameTime();
    if (frameTime > SLOW_FRAME_MS) {
      this.lighten(`кадр за ${Math.round(frameTime)} мс`);
      return;
    }
    this.observer = new ResizeObserver(this.resize);
    this.observer.observe(canvas);
    this.wake();
  }

  /** Resizing clears the picture, so a new size is drawn at once and not with the next frame. */
  resize() {
    const canvas = this.canvas.current;
    if (!this.gl || !canvas) return;
    const ratio = Math.min(window.devicePixelRatio || 1, MAX_PIXEL_RATIO);
    const width = Math.max(1, Math.round(canvas.clientWidth * ratio));
    const height = Math.max(1, Math.round(canvas.clientHeight * ratio));
    if (canvas.width === width && canvas.height === height) return;
    canvas.width = width;
    canvas.height = height;
    this.gl.viewport(0, 0, width, height);
    if (!document.hidden) this.draw();
  }

  draw() {
    const { gl } = this;
    gl.uniform2f(this.size, gl.drawingBufferWidth, gl.drawingBufferHeight);
    gl.uniform1f(this.time, (this.elapsed / 1000) * TIME_SCALE);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  /** Some web views hide the renderer's name; a processor then gives itself away by its first frames. */
  frameTime() {
    const { gl } = this;
    const times = Array.from({ length: PROBES }, () => {
      const began = performance.now();
      this.draw();
      gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));   // waits for the frame
      return performance.now() - began;
    });
    return Math.min(...times);
  }

  moves() {
    return !!this.time && !document.hidden && !this.props.paused && !this.props.still && !this.calm.matches;
  }

  /** Starts the loop when there is something to move; at rest not even a timer runs. */
  wake() {
    clearTimeout(this.sleep);
    if (this.frame || !this.moves()) return;
    this.frame = requestAnimationFrame(this.tick);
  }

  tick(now) {
    this.frame = 0;
    if (!this.moves()) return;
    if (now - this.drawnAt < FRAME_MS - 1) {
      this.frame = requestAnimationFrame(this.tick);
      return;
    }
    this.elapsed += Math.min(now - this.drawnAt, MAX_STEP_MS);
    this.drawnAt = now;
    this.draw();
    this.sleep = setTimeout(this.wake, SLEEP_MS);
  }

  stop() {
    cancelAnimationFrame(this.frame);
    clearTimeout(this.sleep);
    this.frame = 0;
    this.observer?.disconnect();
    this.canvas.current?.removeEventListener('webglcontextlost', this.onLost);
    this.gl = null;
    this.time = null;
  }

  onLost(e) {
    e.preventDefault();
    this.stop();
    this.lostTimer = setTimeout(() => this.lighten('контекст WebGL потерян и не вернулся'), RESTORE_MS);
  }

  onRestored() {
    clearTimeout(this.lostTimer);
    if (!this.state.light) this.start();
  }

  lighten(reason) {
    if (this.state.light) return;
    console.info(`аврора: рисует процессор (${reason}) — включён лёгкий фон`);
    document.documentElement.classList.add('plain-glass');
    this.stop();
    this.setState({ light: true });
  }

  // ---- while heavy work runs, the compositor alone moves the last frame ------------------------

  startDrift() {
    const canvas = this.canvas.current;
    if (!canvas?.animate || !this.gl || this.drift || this.calm.matches) return;
    this.settling?.cancel();
    this.drift = canvas.animate(DRIFT, { duration: 40000, iterations: Infinity });
  }

  settle() {
    if (!this.drift) return;
    const canvas = this.canvas.current;
    const { transform } = getComputedStyle(canvas);
    this.drift.cancel();
    this.drift = null;
    this.settling = canvas.animate([{ transform }, { transform: 'none' }], { duration: 1200, easing: 'ease-out' });
  }

  render({ still }, { light }) {
    return still || light ? html`<div class="aurora"></div>` : html`<canvas ref=${this.canvas} class="aurora"></canvas>`;
  }
}
