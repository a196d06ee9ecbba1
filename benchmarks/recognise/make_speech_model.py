#!/usr/bin/python3
"""Writes a speech model of realistic size with random weights (needs python3-onnx).

make_speech_model.py FOLDER   writes v3_e2e_ctc.int8.onnx and its vocabulary

Ten transformer layers of width 768 behind a convolution, about 100 million weights kept as bytes: the arithmetic of
a real model, not its knowledge."""
import os
import sys

import numpy as np
from onnx import TensorProto, helper, numpy_helper, save

BANDS, WIDTH, HEADS, INNER, LAYERS, TOKENS = 64, 768, 12, 4 * 768, 10, 257
random = np.random.default_rng(1)


class Graph:
    def __init__(self):
        self.nodes, self.constants, self.weights = [], [], 0

    def __call__(self, kind, *inputs, out=None, **attributes):
        names = [value if isinstance(value, str) else self.constant(value) for value in inputs]
        out = out or f'n{len(self.nodes)}'
        outputs = [out] if isinstance(out, str) else out
        self.nodes.append(helper.make_node(kind, names, outputs, **attributes))
        return out

    def constant(self, value):
        self.constants.append(numpy_helper.from_array(np.asarray(value), f'c{len(self.constants)}'))
        return self.constants[-1].name

    def linear(self, x, rows, columns):
        """x times a matrix of bytes, quantised on the way as exported models do it."""
        weights = random.integers(-127, 128, (rows, columns), np.int8)
        self.weights += weights.size
        number = len(self.nodes)
        quantised = self('DynamicQuantizeLinear', x, out=[f'q{number}', f's{number}', f'z{number}'])
        product = self('MatMulInteger', quantised[0], weights, quantised[2], np.int8(0))
        scale = self('Mul', quantised[1], np.float32(1 / 73 / np.sqrt(rows)))
        return self('Mul', self('Cast', product, to=TensorProto.FLOAT), scale)

    def normalise(self, x):
        return self('LayerNormalization', x, np.ones(WIDTH, np.float32), np.zeros(WIDTH, np.float32), axis=-1)


def attention(g, x):
    heads = np.int64([0, 0, HEADS, WIDTH // HEADS])
    query, key, value = (g('Reshape', g.linear(x, WIDTH, WIDTH), heads) for _ in range(3))
    scores = g('MatMul', g('Transpose', query, perm=[0, 2, 1, 3]), g('Transpose', key, perm=[0, 2, 3, 1]))
    scores = g('Softmax', g('Mul', scores, np.float32((WIDTH // HEADS) ** -0.5)), axis=-1)
    mixed = g('Transpose', g('MatMul', scores, g('Transpose', value, perm=[0, 2, 1, 3])), perm=[0, 2, 1, 3])
    return g.linear(g('Reshape', mixed, np.int64([0, 0, WIDTH])), WIDTH, WIDTH)


def feed_forward(g, x):
    inner = g.linear(x, WIDTH, INNER)
    return g.linear(g('Mul', inner, g('Sigmoid', inner)), INNER, WIDTH)


def write(folder):
    g = Graph()
    kernel = random.normal(0, 0.02, (WIDTH, BANDS, 5)).astype(np.float32)
    x = g('Transpose', g('Conv', 'features', kernel, strides=[4], pads=[2, 2]), perm=[0, 2, 1])
    for _ in range(LAYERS):
        x = g('Add', x, attention(g, g.normalise(x)))
        x = g('Add', x, feed_forward(g, g.normalise(x)))
        x = g('Add', x, feed_forward(g, g.normalise(x)))
    g('LogSoftmax', g.linear(g.normalise(x), WIDTH, TOKENS), axis=-1, out='log_probs')
    ports = lambda *rows: [helper.make_tensor_value_info(*row) for row in rows]
    graph = helper.make_graph(g.nodes, 'bench',
                              ports(('features', TensorProto.FLOAT, [1, BANDS, 'frames']),
                                    ('feature_lengths', TensorProto.INT64, [1])),
                              ports(('log_probs', TensorProto.FLOAT, [1, 'T', TOKENS])), g.constants)
    model = helper.make_model(graph, opset_imports=[helper.make_opsetid('', 17)], ir_version=8, producer_name='korvel')
    os.makedirs(folder, exist_ok=True)
    with open(os.path.join(folder, 'v3_e2e_ctc_vocab.txt'), 'w', encoding='utf-8') as file:
        file.writelines(f'▁{i} {i}\n' for i in range(TOKENS - 1))
        file.write(f'<blk> {TOKENS - 1}\n')
    save(model, os.path.join(folder, 'v3_e2e_ctc.int8.onnx'))
    print(f'{g.weights / 1e6:.0f} million weights')


if __name__ == '__main__':
    write(sys.argv[1])
