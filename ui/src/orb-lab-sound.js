// The orb's stand hears as the program's level meter does, but with knobs, and draws what it hears.
const BANDS = 24;
const [QUIETEST, LOUDEST] = [-100, -20];  // dB
export const INKS = { raw: '#3b5a6c', gate: '#f0a24c', noise: '#9d8cf0', out: '#4cc2e9' };

export const mean = (list) => list.reduce((sum, value) => sum + value, 0) / list.length;

/** Resolves with a function that gives the analysis of this moment for the knobs' values. */
export async function openMicrophone() {
  const audio = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  const stream = await navigator.mediaDevices.getUserMedia({ audio });
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: 1024, smoothingTimeConstant: 0.35, minDecibels: QUIETEST, maxDecibels: LOUDEST });
  context.createMediaStreamSource(stream).connect(analyser);

  const bytes = new Uint8Array(analyser.frequencyBinCount);
  const edge = (band) => Math.round(80 * (7000 / 80) ** (band / BANDS) / (context.sampleRate / 2) * bytes.length);
  const decibels = (band) => {
    const first = Math.max(1, edge(band));
    return QUIETEST + mean(bytes.subarray(first, Math.max(first + 1, edge(band + 1)))) / 255 * (LOUDEST - QUIETEST);
  };

  let noise = new Array(BANDS).fill(LOUDEST);
  let previous = 0;
  let elapsed = 0;
  return (now, { gate, denoise, tauUp, tilt, range, gain }) => {
    const dt = previous ? Math.min((now - previous) / 1000, 0.1) : 0.016;
    previous = now;
    elapsed += dt;
    analyser.getByteFrequencyData(bytes);
    const raw = noise.map((_, band) => decibels(band) + tilt * band / (BANDS - 1));
    const speaking = mean(raw.map((level, band) => Math.max(0, level - noise[band]))) > 4;
    noise = noise.map((estimate, band) => {
      const above = raw[band] - estimate;
      if (above < 0) return estimate + above * (1 - Math.exp(-dt / (elapsed < 1 ? 0.1 : 0.25)));
      return speaking || above >= 8 ? estimate : estimate + above * (1 - Math.exp(-dt / tauUp));
    });
    const gates = noise.map((estimate) => Math.max(gate, gate + (estimate + 6 - gate) * denoise));
    const out = raw.map((level, band) => Math.min(1, Math.max(0, (level - gates[band]) / range * gain * Math.min(1, elapsed))));
    return { raw, noise, gates, out, level: Math.min(1, mean(out) * 1.4) };
  };
}

/** Above: the bands with noise and gate, in dB. The lower third: what goes to the orb. */
export function drawChart(canvas, { raw, noise, gates, out }) {
  const ratio = Math.min(devicePixelRatio || 1, 2);
  const { clientWidth: width, clientHeight: height } = canvas;
  Object.assign(canvas, { width: width * ratio, height: height * ratio });
  const pen = canvas.getContext('2d');
  pen.scale(ratio, ratio);
  const [step, border] = [width / BANDS, height * 2 / 3];
  const y = (db) => border * Math.min(1, Math.max(0, db / QUIETEST));

  const bars = (tops, bottom, ink) => {
    pen.fillStyle = ink;
    tops.forEach((top, band) => pen.fillRect(band * step + 1, top, step - 2, bottom - top));
  };
  const steps = (levels, ink, lineWidth) => {
    Object.assign(pen, { strokeStyle: ink, lineWidth }).beginPath();
    levels.forEach((db, band) => [band, band + 1].forEach((x) => pen.lineTo(x * step, y(db))));
    pen.stroke();
  };
  bars(raw.map(y), border, INKS.raw);
  bars(out.map((value) => height - value * (height - border - 4)), height, INKS.out);
  pen.fillStyle = '#7f96a3';
  for (let db = LOUDEST; db >= QUIETEST; db -= 20) {
    steps(raw.map(() => db), '#ffffff18', 1);
    pen.fillText(db, 2, y(db) - 2);
  }
  steps(noise, INKS.noise, 1.5);
  steps(gates, INKS.gate, 1.5);
}
