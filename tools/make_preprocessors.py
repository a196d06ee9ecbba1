#!/usr/bin/python3
"""Writes the feature graphs that stand before the speech models (needs python3-onnx).

make_preprocessors.py [FOLDER]   default: resources/ of this project

Each graph takes "waveforms" [1, n] and "waveforms_lens" [1] at 16 kHz and gives "features" [1, bands, frames] and
"features_lens" [1]. An input shorter than one frame counts as followed by silence."""
import os
import sys

import numpy as np
from onnx import TensorProto, checker, helper, numpy_helper, save

RATE, HOP = 16000, 160


def hertz_to_mel(hertz, scale):
    hertz = np.asarray(hertz, np.float64)
    if scale == 'htk':
        return 2595 * np.log10(1 + hertz / 700)
    # Slaney: linear up to 1000 Hz, logarithmic above
    return np.where(hertz < 1000, hertz * 3 / 200, 15 + 27 * np.log(np.maximum(hertz, 1) / 1000) / np.log(6.4))


def mel_to_hertz(mel, scale):
    if scale == 'htk':
        return 700 * (10 ** (mel / 2595) - 1)
    return np.where(mel < 15, mel * 200 / 3, 1000 * 6.4 ** ((mel - 15) / 27))


def mel_filters(bands, fft, scale):
    """Triangles [bands, fft / 2 + 1] between 0 and 8000 Hz; Slaney's have the same area each."""
    top = hertz_to_mel(RATE / 2, scale)
    edges = mel_to_hertz(np.linspace(0, top, bands + 2), scale)[:, None]
    hertz = np.arange(fft // 2 + 1)[None] * RATE / fft
    rising = (hertz - edges[:-2]) / (edges[1:-1] - edges[:-2])
    falling = (edges[2:] - hertz) / (edges[2:] - edges[1:-1])
    triangles = np.maximum(0, np.minimum(rising, falling))
    if scale == 'slaney':
        triangles *= 2 / (edges[2:] - edges[:-2])
    return triangles.astype(np.float32)


def hann(length, periodic):
    turns = np.arange(length) / (length if periodic else length - 1)
    return 0.5 - 0.5 * np.cos(2 * np.pi * turns)


class Graph:
    """Nodes and constants; one call adds one node and gives the name of its output."""

    def __init__(self):
        self.nodes, self.constants = [], []

    def __call__(self, kind, *inputs, out=None, **attributes):
        names = [value if isinstance(value, str) else self.constant(value) for value in inputs]
        out = out or f'n{len(self.nodes)}'
        self.nodes.append(helper.make_node(kind, names, [out], **attributes))
        return out

    def constant(self, value):
        self.constants.append(numpy_helper.from_array(np.asarray(value), f'c{len(self.constants)}'))
        return self.constants[-1].name

    def power_spectrum(self, samples, window, fft, padding=0):
        """[1, n] -> [1, fft / 2 + 1, frames]. The waves are computed when the graph is loaded, so that they take no
        room in the file: sines in 64 bits, the first half a quarter turn ahead."""
        i64 = np.int64
        bins = fft // 2 + 1
        steps = self('Mul', np.arange(bins, dtype=i64)[:, None], np.arange(len(window), dtype=i64)[None])
        both = self('Concat', self('Add', steps, i64(fft // 4)), steps, axis=0)
        turns = self('Cast', self('Mod', both, i64(fft)), to=TensorProto.DOUBLE)
        waves = self('Mul', self('Sin', self('Mul', turns, np.float64(2 * np.pi / fft))), window)
        kernel = self('Unsqueeze', self('Cast', waves, to=TensorProto.FLOAT), i64([1]))
        spectrum = self('Conv', self('Unsqueeze', samples, i64([1])), kernel, strides=[HOP], pads=[padding, padding])
        squares = self('Mul', spectrum, spectrum)
        real = self('Slice', squares, i64([0]), i64([bins]), i64([1]))
        imaginary = self('Slice', squares, i64([bins]), i64([2 * bins]), i64([1]))
        return self('Add', real, imaginary)

    def at_least(self, samples, length):
        """[1, n] followed by silence up to the length."""
        missing = self('Max', self('Sub', np.array([length], np.int64), self('Shape', samples, start=1)), np.int64([0]))
        return self('Pad', samples, self('Concat', np.zeros(3, np.int64), missing, axis=0), np.float32(0))

    def save(self, path, bands):
        ports = lambda *rows: [helper.make_tensor_value_info(*row) for row in rows]
        graph = helper.make_graph(
            self.nodes, os.path.basename(path).removesuffix('.onnx'),
            ports(('waveforms', TensorProto.FLOAT, [1, 'samples']), ('waveforms_lens', TensorProto.INT64, [1])),
            ports(('features', TensorProto.FLOAT, [1, bands, 'frames']), ('features_lens', TensorProto.INT64, [1])),
            self.constants)
        model = helper.make_model(graph, opset_imports=[helper.make_opsetid('', 17)], ir_version=8,
                                  producer_name='korvel')
        checker.check_model(model)
        save(model, path)


def whisper(path, bands):
    g = Graph()
    # Reflecting 200 samples needs 201.
    mirrored = g('Pad', g.at_least('waveforms', 201), np.int64([0, 200, 0, 200]), mode='reflect')
    power = g.power_spectrum(mirrored, hann(400, periodic=True), 400)
    power = g('Slice', power, np.int64([0]), np.int64([-1]), np.int64([2]))
    mel = g('MatMul', mel_filters(bands, 400, 'slaney'), power)
    log10 = g('Mul', g('Log', g('Max', mel, np.float32(1e-10))), np.float32(1 / np.log(10)))
    floor = g('Sub', g('ReduceMax', log10), np.float32(8))
    g('Mul', g('Add', g('Max', log10, floor), np.float32(4)), np.float32(0.25), out='features')
    g('Max', g('Div', 'waveforms_lens', np.int64([HOP])), np.int64([1]), out='features_lens')
    g.save(path, bands)


def nemo(path, bands):
    g = Graph()
    before = g('Slice', g('Pad', 'waveforms', np.int64([0, 1, 0, 0]), np.float32(0)), np.int64([0]), np.int64([-1]),
               np.int64([1]))
    emphasised = g('Sub', 'waveforms', g('Mul', before, np.float32(0.97)))
    # The window lies in the middle of 512 samples; that changes phases only.
    power = g.power_spectrum(emphasised, hann(400, periodic=False), 512, padding=200)
    log = g('Log', g('Add', g('MatMul', mel_filters(bands, 512, 'slaney'), power), np.float32(2 ** -24)))
    valid = g('Max', g('Div', 'waveforms_lens', np.int64([HOP])), np.int64([1]), out='features_lens')
    frames = g('Range', np.int64(0), g('Squeeze', g('Shape', log, start=2), np.int64([0])), np.int64(1))
    mask = g('Cast', g('Less', frames, valid), to=TensorProto.FLOAT)
    count = g('Cast', valid, to=TensorProto.FLOAT)
    mean = g('Div', g('ReduceSum', g('Mul', log, mask), np.int64([2])), count)
    centred = g('Mul', g('Sub', log, mean), mask)
    others = g('Max', g('Sub', count, np.float32([1])), np.float32([1]))
    deviation = g('Sqrt', g('Div', g('ReduceSum', g('Mul', centred, centred), np.int64([2])), others))
    g('Div', centred, g('Add', deviation, np.float32(1e-5)), out='features')
    g.save(path, bands)


def gigaam(path, bands):
    g = Graph()
    power = g.power_spectrum(g.at_least('waveforms', 320), hann(320, periodic=True), 320)
    mel = g('MatMul', mel_filters(bands, 320, 'htk'), power)
    g('Log', g('Clip', mel, np.float32(1e-9), np.float32(1e9)), out='features')
    count = g('Add', g('Div', g('Sub', 'waveforms_lens', np.int64([320])), np.int64([HOP])), np.int64([1]))
    g('Max', count, np.int64([1]), out='features_lens')
    g.save(path, bands)


GRAPHS = [
    ('whisper80.onnx', whisper, 80),
    ('whisper128.onnx', whisper, 128),
    ('nemo128.onnx', nemo, 128),
    ('gigaam_v3.onnx', gigaam, 64),
    ('gigaam_v4.onnx', gigaam, 64),
]

if __name__ == '__main__':
    folder = sys.argv[1] if len(sys.argv) > 1 else os.path.join(os.path.dirname(__file__), '..', 'resources')
    os.makedirs(folder, exist_ok=True)
    for name, write, bands in GRAPHS:
        write(os.path.join(folder, name), bands)
