#!/usr/bin/python3
"""Writes speaker models of realistic size with random weights (needs python3-onnx).

make_speaker_models.py FOLDER   writes the segmentation model and both embedders

They have the arithmetic of real models, not their knowledge; the segmentation always hears two speakers, one after the
other, so that there is as much to do as in a lively talk."""
import os
import sys

import numpy as np
from onnx import TensorProto, helper, numpy_helper, save

random = np.random.default_rng(1)


def weights(*shape):
    return random.normal(0, np.sqrt(2 / np.prod(shape[1:])), shape).astype(np.float32)


class Graph:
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

    def save(self, path, source, result):
        port = lambda name, shape: [helper.make_tensor_value_info(name, TensorProto.FLOAT, shape)]
        graph = helper.make_graph(self.nodes, 'bench', port(*source), port(*result), self.constants)
        save(helper.make_model(graph, opset_imports=[helper.make_opsetid('', 17)], ir_version=8,
                               producer_name='korvel'), path)
        print(f'{os.path.basename(path)}: {os.path.getsize(path) / 4e6:.1f} million weights')


def write_segmentation(path):
    """Three convolutions, four recurrent layers in both directions."""
    g = Graph()
    x = 'x'
    for channels, before, kernel, stride in ((80, 1, 251, 10), (60, 80, 5, 1), (60, 60, 5, 1)):
        x = g('Relu', g('MaxPool', g('Conv', x, weights(channels, before, kernel), strides=[stride]), kernel_shape=[3],
                        strides=[3]))
    x = g('Transpose', x, perm=[2, 0, 1])
    hidden = 128
    for width in (60, 2 * hidden, 2 * hidden, 2 * hidden):
        x = g('LSTM', x, weights(2, 4 * hidden, width) * 0.1, weights(2, 4 * hidden, hidden) * 0.1, hidden_size=hidden,
              direction='bidirectional')
        x = g('Reshape', g('Transpose', x, perm=[0, 2, 1, 3]), np.int64([0, 1, -1]))
    scores = g('Tanh', g('MatMul', g('Transpose', x, perm=[1, 0, 2]), weights(2 * hidden, 7)))
    frames = ((160000 - 251) // 10 + 1) // 3
    for _ in range(2):
        frames = (frames - 4) // 3
    turns = np.zeros((1, frames, 7), np.float32)
    turns[0, :frames // 2, 1] = turns[0, frames // 2:, 2] = 5
    g('Add', scores, turns, out='y')
    g.save(path, ('x', [1, 1, 160000]), ('y', [1, frames, 7]))


def write_embedder(path, width, size):
    """A residual network of 34 layers over the picture of the sound."""
    g = Graph()
    conv = lambda x, channels, before, kernel, stride: g('Conv', x, weights(channels, before, kernel, kernel),
                                                         strides=[stride, stride], pads=4 * [kernel // 2])
    x = g('Unsqueeze', g('Transpose', 'feats', perm=[0, 2, 1]), np.int64([1]))
    x = g('Relu', conv(x, width, 1, 3, 1))
    before = width
    for stage, blocks in enumerate((3, 4, 6, 3)):
        channels = width << stage
        for block in range(blocks):
            stride = 2 if stage and not block else 1
            y = conv(g('Relu', conv(x, channels, before, 3, stride)), channels, channels, 3, 1)
            x = x if before == channels else conv(x, channels, before, 1, stride)
            x = g('Relu', g('Mul', g('Add', x, y), np.float32(0.7)))
            before = channels
    mean = g('Reshape', g('ReduceMean', x, axes=[3]), np.int64([1, -1]))
    g('MatMul', mean, weights(before * 10, size), out='emb')
    g.save(path, ('feats', [1, 'T', 80]), ('emb', [1, size]))


folder = sys.argv[1]
os.makedirs(folder, exist_ok=True)
write_segmentation(f'{folder}/segmentation-3.0.onnx')
write_embedder(f'{folder}/wespeaker_en_voxceleb_resnet34_LM.onnx', 32, 256)
write_embedder(f'{folder}/3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx', 56, 192)
