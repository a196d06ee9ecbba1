#!/usr/bin/python3
"""Writes tiny speaker models that know three voices, and sound in which these speak (needs python3-onnx).

make_tiny_speaker_models.py models [FOLDER]    default: tests/data/tiny-speech/models of this project
make_tiny_speaker_models.py wav FILE ITEM...   a 16 kHz mono WAV; items: ~0.5 = half a second of silence,
    2:1,2 = voice 2 says tokens 1 and 2 (0.4 s each, then 0.1 s), 12:3 = voices 1 and 2 at once, 0:3 = no voice

A voice is a ripple that alternates every 100 ms between its two tones. It is zero at every 160th sample, where the tiny
speech models read their token level, so one file has known words and known speakers."""
import array
import math
import os
import sys
import wave

RATE = 16000
TONES = [1000, 1250, 2000, 2500, 3500, 4000]  # two for each voice
FRAME = 320


def sound(items):
    samples = array.array('h')

    def add(voices, token, seconds):
        for i in range(len(samples), len(samples) + round(seconds * RATE)):
            tones = (TONES[2 * (voice - 1) + i // 1600 % 2] for voice in voices)
            ripple = sum(0.1 * math.sin(2 * math.pi * tone * i / RATE) for tone in tones)
            samples.append(round(32768 * (token / 32 + ripple)))

    for item in items:
        if item.startswith('~'):
            add([], 0, float(item[1:]))
            continue
        who, what = item.split(':')
        voices = [int(digit) for digit in who if digit != '0']
        for token in what.split(','):
            add(voices, int(token), 0.4)
            add(voices, 0, 0.1)
    return samples


def write_wav(path, items):
    with wave.open(path, 'wb') as file:
        file.setparams((1, 2, RATE, 0, 'NONE', ''))
        file.writeframes(sound(items).tobytes())


def write_segmentation(folder):
    """A tone heard in a frame of 20 ms: that voice speaks. The voice heard first is the window's local speaker 1."""
    g = Graph()
    waves = [turn(2 * math.pi * tone * i / RATE) for tone in TONES for turn in (math.sin, math.cos) for i in range(FRAME)]
    parts = g('Conv', 'x', g.constant(waves, F32, [12, 1, FRAME]), strides=[FRAME])
    power = g('ReduceSum', g.reshape(g('Mul', parts, parts), 1, 3, 2, 2, -1), g.constant(3), keepdims=0)
    loud = g('Greater', g('ReduceMax', power, axes=[2], keepdims=0), g.constant(100.0, F32))
    speaks = g.cast(loud, F32)  # [1, voice, frame]

    heard_at = g('Mul', g('ArgMax', speaks, axis=2, keepdims=0), g.constant(4))
    heard_at = g('Add', heard_at, g.constant([0, 1, 2], I64, [1, 3]))
    silent = g('Sub', g.constant(1), g.cast(g('ReduceMax', speaks, axes=[2], keepdims=0), I64))
    heard_at = g('Add', heard_at, g('Mul', silent, g.constant(100000)))
    earlier = g('Less', g('Unsqueeze', heard_at, g.constant(1)), g('Unsqueeze', heard_at, g.constant(2)))
    place = g('ReduceSum', g.cast(earlier, I64), g.constant(2), keepdims=0)
    order = g('OneHot', place, g.constant(3), g.constant([0.0, 1.0], F32))
    local = g('Transpose', g('MatMul', g('Transpose', order, perm=[0, 2, 1]), speaks), perm=[0, 2, 1])

    classes = [(0, 0, 0), (1, 0, 0), (0, 1, 0), (0, 0, 1), (1, 1, 0), (1, 0, 1), (0, 1, 1)]
    weights = [2.0 * speakers[i] - 1 for i in range(3) for speakers in classes]
    signs = g('Sub', g('Mul', local, g.constant(2.0, F32)), g.constant(1.0, F32))
    g('MatMul', signs, g.constant(weights, F32, [3, 7]), out='y')
    g.save(f'{folder}/segmentation-3.0.onnx', [('x', F32, [1, 1, 'samples'])], [('y', F32, [1, 'frames', 7])])


def write_embedder(path, size):
    """For each band the share of frames that stand 3.5 above the mean, less 0.25, summed up to the wanted size."""
    g = Graph()
    share = g('ReduceMean', g.cast(g('Greater', 'feats', g.constant(3.5, F32)), F32), axes=[1], keepdims=0)
    marks = g('Relu', g('Sub', share, g.constant(0.25, F32)))
    g('ReduceSum', g.reshape(marks, 1, size, -1), g.constant(2), keepdims=0, out='emb')
    g.save(path, [('feats', F32, [1, 'T', 80])], [('emb', F32, [1, size])])


if sys.argv[1] == 'wav':
    write_wav(sys.argv[2], sys.argv[3:])
else:
    from make_tiny_speech_models import F32, I64, Graph
    project = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
    models = sys.argv[2] if len(sys.argv) > 2 else f'{project}/tests/data/tiny-speech/models'
    write_segmentation(f'{models}/diarization')
    write_embedder(f'{models}/diarization/wespeaker_en_voxceleb_resnet34_LM.onnx', 80)
    write_embedder(f'{models}/diarization/3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx', 16)
