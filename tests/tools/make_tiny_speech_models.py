#!/usr/bin/python3
"""Writes tiny speech models with a known rule, in the files and tensors of all four engines (needs python3-onnx).

make_tiny_speech_models.py [FOLDER]   default: tests/data/tiny-speech of this project; FOLDER/resources gets the
feature graphs, FOLDER/models the models folder of the data directory.

A sample level of k/32 (k * 1024 in 16 bits), held for a while, is token k; silence is the blank. So a plain WAV has a
known transcript. Token 27 is a full stop, 28 continues a word, 29 is unknown, 30 ("stutter") never stops. The two transducers remember
what they said: the same token a second time in a row is said as 31 ("again"), which proves that the last token and
the states are fed back."""
import json
import os
import struct
import sys

from onnx import TensorProto, checker, helper, save

F32, I32, I64 = TensorProto.FLOAT, TensorProto.INT32, TensorProto.INT64
TO_THE_END = 1 << 40

WORDS = ('привет мир это проверка один два три четыре hello world this check one two three four '
         'запятая точка новая строка вопросительный знак').split()
COUNT = 32
LINGERS, FOREIGN, CREDIT, FULL_STOP, CONTINUES, UNKNOWN, STUTTER, AGAIN = 23, 24, 26, 27, 28, 29, 30, 31
TOKENS = (['<blk>'] + [f'▁{word}' for word in WORDS] + ['▁w23', '▁ich', '▁субтитры', '▁субтитров']
          + ['.', 'ка', '<unk>', '▁stutter', '▁again'])


class Graph:
    """Nodes and constants; one call adds one node and gives the name of its output."""

    def __init__(self):
        self.nodes, self.constants = [], []

    def constant(self, value, kind=I64, shape=None):
        values = value if isinstance(value, list) else [value]
        name = f'c{len(self.constants)}'
        shape = [len(values)] if shape is None else shape
        self.constants.append(helper.make_tensor(name, kind, shape, values))
        return name

    def __call__(self, kind, *inputs, out=None, **attributes):
        out = out or f'n{len(self.nodes)}'
        self.nodes.append(helper.make_node(kind, list(inputs), [out], **attributes))
        return out

    def cut(self, x, axis, start, end=TO_THE_END, step=1, **more):
        return self('Slice', x, *map(self.constant, (start, end, axis, step)), **more)

    def cast(self, x, kind, **more):
        return self('Cast', x, to=kind, **more)

    def reshape(self, x, *shape, **more):
        return self('Reshape', x, self.constant(list(shape)), **more)

    def divide_up(self, x, by, **more):
        return self('Div', self('Add', x, self.constant(by - 1)), self.constant(by), **more)

    def level(self, x):
        return self.cast(self('Round', self('Mul', x, self.constant(32.0, F32))), I64)

    def one_hot(self, x, size, **more):
        return self('OneHot', x, self.constant(size), self.constant([0.0, 1.0], F32), **more)

    def equals(self, x, value):
        return self('Equal', x, self.constant(value))

    def save(self, path, inputs, outputs):
        ports = lambda rows: [helper.make_tensor_value_info(*row) for row in rows]
        graph = helper.make_graph(self.nodes, 'tiny', ports(inputs), ports(outputs), self.constants)
        model = helper.make_model(graph, opset_imports=[helper.make_opsetid('', 17)], ir_version=8,
                                  producer_name='korvel')
        checker.check_model(model)
        os.makedirs(os.path.dirname(path), exist_ok=True)
        save(model, path)


def write_vocabulary(path):
    with open(path, 'w', encoding='utf-8') as file:
        file.writelines(f'{text} {number}\n' for number, text in enumerate(TOKENS))


def frames(g, features, step):
    """[1, 1, J] -> token of each frame and the number of the run it belongs to, both [1, T]."""
    token = g('Squeeze', g.level(g.cut(features, 2, 0, step=step)), g.constant(1))
    before = g.cut(g('Concat', g.constant(0, I64, [1, 1]), token, axis=1), 1, 0, -1)
    starts = g('And', g('Not', g('Equal', token, before)), g('Greater', token, g.constant(0)))
    return token, g('CumSum', g.cast(starts, I64), g.constant(1, I64, []))


def next_token(g, token, run, said, last):
    """A run is said once; the same token as the last one is "again"; "stutter" is said for ever."""
    repeated = g('Where', g('Equal', token, last), g.constant(AGAIN), token)
    fresh = g('Where', g('Greater', run, said), repeated, g.constant(0))
    return g('Where', g.equals(token, STUTTER), g.constant(STUTTER), fresh)


def write_preprocessors(folder):
    waves = [('waveforms', F32, [1, 'n']), ('waveforms_lens', I64, [1])]
    for name in ('nemo128', 'gigaam_v3', 'gigaam_v4'):  # one feature for 160 samples
        g = Graph()
        g('Unsqueeze', g.cut('waveforms', 1, 0, step=160), g.constant(1), out='features')
        g.divide_up('waveforms_lens', 160, out='features_lens')
        g.save(f'{folder}/{name}.onnx', waves, [('features', F32, [1, 1, 'J']), ('features_lens', I64, [1])])
    for name in ('whisper80', 'whisper128'):  # one feature a second, read at its middle after 0.3 s of silence
        g = Graph()
        level = g('Unsqueeze', g.cut('waveforms', 1, 12800, step=16000), g.constant(1))
        g('Concat', level, level, axis=1, out='features')
        g.save(f'{folder}/{name}.onnx', [('waveforms', F32, [1, 480000]), ('waveforms_lens', I64, [1])],
               [('features', F32, [1, 2, 30])])


def write_gigaam_ctc(folder):
    g = Graph()
    token, _ = frames(g, 'features', 4)
    g.one_hot(token, COUNT, out='log_probs')
    g.save(f'{folder}/v3_e2e_ctc.int8.onnx', [('features', F32, [1, 1, 'J']), ('feature_lengths', I64, [1])],
           [('log_probs', F32, [1, 'T', COUNT])])
    write_vocabulary(f'{folder}/v3_e2e_ctc_vocab.txt')


def write_gigaam_rnnt(folder):
    g = Graph()
    columns = [g('Unsqueeze', g.cast(x, F32), g.constant(2)) for x in frames(g, 'features', 4)]
    g('Concat', *columns, axis=2, out='enc')
    g.divide_up('feature_lengths', 4, out='enc_lengths')
    g.save(f'{folder}/v4_rnnt_encoder.int8.onnx', [('features', F32, [1, 1, 'J']), ('feature_lengths', I64, [1])],
           [('enc', F32, [1, 'T', 2]), ('enc_lengths', I64, [1])])

    g = Graph()
    one = g.constant(1.0, F32)
    g('Add', 'h', one, out='ho')
    g('Add', 'c', one, out='co')
    said = g.reshape(g.cut(g('Min', 'h', 'c'), 2, 3), 1, 1)
    g('Concat', said, g.cast('x', F32), axis=1, out='pred')
    state = [1, 1, 4]
    g.save(f'{folder}/v4_rnnt_decoder.onnx', [('x', I64, [1, 1]), ('h', F32, state), ('c', F32, state)],
           [('pred', F32, [1, 2]), ('ho', F32, state), ('co', F32, state)])

    g = Graph()
    frame, prediction = g.cast('enc', I64), g.cast('pred', I64)
    column = lambda x, i: g.reshape(g.cut(x, 1, i, i + 1), -1)
    label = next_token(g, column(frame, 0), column(frame, 1), column(prediction, 0), column(prediction, 1))
    g('Identity', label, out='labels')
    g.save(f'{folder}/v4_rnnt_joint.onnx', [('enc', F32, [8, 2]), ('pred', F32, [1, 2])], [('labels', I64, [8])])
    write_vocabulary(f'{folder}/v4_rnnt_e2e_vocab.txt')


def write_nemo_tdt(folder):
    g = Graph()
    rows = [g('Unsqueeze', g.cast(x, F32), g.constant(1)) for x in frames(g, 'audio_signal', 8)]
    g('Concat', *rows, axis=1, out='outputs')
    g.divide_up('length', 8, out='encoded_lengths')
    g.save(f'{folder}/encoder-model.int8.onnx', [('audio_signal', F32, [1, 1, 'J']), ('length', I64, [1])],
           [('outputs', F32, [1, 2, 'T']), ('encoded_lengths', I64, [1])])

    g = Graph()
    one = g.constant(1.0, F32)
    for i in (1, 2):
        g('Add', f'input_states_{i}', one, out=f'output_states_{i}')
    frame = g.cast('encoder_outputs', I64)
    at = lambda i: g.reshape(g.cut(frame, 1, i, i + 1), 1)
    first = g.reshape(g.cut(g.cut('input_states_1', 0, 1), 2, 3), 1)
    second = g.reshape(g.cut('input_states_2', 2, 2), 1)
    said = g.cast(g('Min', first, second), I64)
    token = next_token(g, at(0), at(1), said, g.reshape(g.cast('targets', I64), 1))
    # A blank moves on by one frame, a token by its number modulo 3.
    duration = g('Where', g.equals(token, 0), g.constant(1), g('Mod', token, g.constant(3)))
    scores = g('Concat', g.one_hot(token, COUNT), g.one_hot(duration, 5), axis=1)
    g.reshape(scores, 1, 1, 1, COUNT + 5, out='outputs')
    states = [2, 1, 4], [1, 1, 3]
    g.save(f'{folder}/decoder_joint-model.int8.onnx',
           [('encoder_outputs', F32, [1, 2, 1]), ('targets', I32, [1, 1]), ('target_length', I32, [1]),
            ('input_states_1', F32, states[0]), ('input_states_2', F32, states[1])],
           [('outputs', F32, [1, 1, 1, COUNT + 5]), ('output_states_1', F32, states[0]),
            ('output_states_2', F32, states[1])])
    write_vocabulary(f'{folder}/vocab.txt')


def write_voice_detector(path):
    """Any sound is speech, unless it was made so loud that it is all clipped."""
    g = Graph()
    levels = g('Abs', g.cut('input', 1, 64))
    loudest, mean = (g(kind, levels, axes=[1], keepdims=1) for kind in ('ReduceMax', 'ReduceMean'))
    g.cast(g('And', g('Greater', loudest, g.constant(0.001, F32)), g('Less', mean, g.constant(0.99, F32))), F32, out='output')
    g('Identity', 'state', out='stateN')
    g.save(path, [('input', F32, ['rows', 576]), ('state', F32, [2, 'rows', 128]), ('sr', I64, [])],
           [('output', F32, ['rows', 1]), ('stateN', F32, [2, 'rows', 128])])


SPECIAL = ['<|endoftext|>', '<|startoftranscript|>', '<|ru|>', '<|en|>', '<|de|>', '<|transcribe|>', '<|nospeech|>',
           '<|notimestamps|>']
TIMES = 1501  # tokens without a name: 0.00, 0.02, …
END, START, RUSSIAN, ENGLISH, GERMAN, TRANSCRIBE, NO_SPEECH, NO_TIMESTAMPS, ZERO = range(COUNT, COUNT + len(SPECIAL) + 1)


def spoken_at(g, states, second, language):
    """Token of a second, from states [w, 1, n, 1]. English shifts tokens 1 to 8 by 8; silence ends the text."""
    level = g('Gather', states, g('Min', second, g.constant(29)), axis=2)
    token = g.reshape(g.cast(level, I64), -1)
    translated = g('And', g.equals(language, ENGLISH),
                   g('And', g('Greater', token, g.constant(0)), g('Less', token, g.constant(9))))
    token = g('Where', translated, g('Add', token, g.constant(8)), token)
    return g('Where', g.equals(token, 0), g.constant(END), token)


def write_whisper(folder):
    g = Graph()
    level = g.cast(g.level(g.cut('input_features', 1, 0, 1)), F32)
    g('Transpose', level, perm=[0, 2, 1], out='last_hidden_state')
    g.save(f'{folder}/onnx/encoder_model_int8.onnx', [('input_features', F32, ['w', 2, 30])],
           [('last_hidden_state', F32, ['w', 30, 1])])

    scores = COUNT + len(SPECIAL) + TIMES
    own, others = '.0.decoder.key', '.0.encoder.key'
    own_kind, others_kind = (F32, ['w', 1, 'p', 1]), (F32, ['w', 1, 'n', 1])
    between = lambda g, x, low, high: g('And', g('Greater', x, g.constant(low)), g('Less', x, g.constant(high)))

    # Reads the start of a text.
    g = Graph()
    states = g('Unsqueeze', 'encoder_hidden_states', g.constant(1), out='present' + others)
    g('Unsqueeze', g.cast('input_ids', F32), g.constant([1, 3]), out='present' + own)
    # After the start it names the language of the first word, though it would rather end the text. It is sure of that
    # only for a part of a window, least for a single word, and that an unknown word or a stutter is none.
    first = g.reshape(g.cast(g.cut(states, 2, 0, 1), I64), -1, 1)
    language = g('Where', between(g, first, 8, 17), g.constant(ENGLISH), g.constant(RUSSIAN))
    is_noise = g('Or', g.equals(first, UNKNOWN), g.equals(first, STUTTER))
    noise = g('Mul', g.one_hot(g.constant(NO_SPEECH), scores),
              g('Unsqueeze', g.cast(g('Mul', g.cast(is_noise, I64), g.constant(20)), F32), g.constant(2)))
    ending = g('Mul', g.one_hot(g.constant(END), scores), g.constant(4.0, F32))
    length = g.cut(g('Shape', 'encoder_hidden_states'), 0, 1, 2)
    second = g('Gather', states, g('Min', g.constant(1), g('Sub', length, g.constant(1))), axis=2)
    single = g.equals(g.reshape(g.cast(second, I64), -1, 1, 1), 0)
    sureness = g('Where', g.equals(length, 30), g('Where', single, g.constant(1.0, F32), g.constant(3.0, F32)),
                 g.constant(10.0, F32))
    # A foreign word is English or German, but not Russian.
    foreign = g('Mul', g.constant([{ENGLISH: 1.0, GERMAN: 1.3}.get(i, 0.0) for i in range(scores)], F32),
                g('Unsqueeze', g.cast(g('Mul', g.cast(g.equals(first, FOREIGN), I64), g.constant(8)), F32), g.constant(2)))
    language = g('Where', g.equals(first, FOREIGN), g.constant(ENGLISH), language)
    named = g('Add', g('Mul', g.one_hot(language, scores), sureness), foreign)
    g('Add', g('Add', named, ending), noise, out='logits')
    g.save(f'{folder}/onnx/decoder_model_int8.onnx',
           [('input_ids', I64, ['w', 'p']), ('encoder_hidden_states', F32, ['w', 'n', 1])],
           [('logits', F32, ['w', 'p', scores]), ('present' + own, *own_kind), ('present' + others, *others_kind)])

    # Says the word of each second between the times of their start and end, as long as it is fed the right prompt and
    # then its own words.
    g = Graph()
    past_own, past_others = 'past_key_values' + own, 'past_key_values' + others
    read = g('Concat', g.cut(past_own, 1, 0, 1), g.reshape(g.cast('input_ids', F32), -1, 1, 1, 1), axis=2,
             out='present' + own)
    ids = g('Pad', g.cast(g('Squeeze', read, g.constant([1, 3])), I64), g.constant([0, 0, 0, 3]))
    at = lambda i: g.reshape(g.cut(ids, 1, i, i + 1), -1)
    right_prompt = g('And', g('And', g.equals(at(0), START), between(g, at(1), START, TRANSCRIBE)),
                     g('And', g.equals(at(2), TRANSCRIBE), g.equals(at(3), ZERO)))
    second = g('Sub', 'cache_position', g.constant(3))
    before = spoken_at(g, past_others, g('Max', g('Sub', second, g.constant(1)), g.constant(0)), at(1))
    after_time = g('Greater', g.reshape('input_ids', -1), g.constant(NO_TIMESTAMPS))
    expected = g('Or', after_time, g('Equal', g.reshape('input_ids', -1), before))
    now = spoken_at(g, past_others, g('Max', second, g.constant(0)), at(1))
    time = g('Add', g('Mul', second, g.constant(50)), g.constant(ZERO + 15))
    # Some words seem to last as long as the sound does: what is said after them is passed over.
    time = g('Where', g.equals(g.reshape('input_ids', -1), LINGERS), g.constant(ZERO + TIMES - 1), time)
    now = g('Where', g('And', g.equals(now, END), g('Not', after_time)), time, now)
    now = g('Where', g('And', after_time, g('Greater', second, g.constant(0))), g.constant(END), now)
    token = g('Where', g('And', right_prompt, expected), now, g.constant(AGAIN))
    token = g('Where', g('Less', second, g.constant(0)), g.constant(ZERO), token)
    token = g.reshape(token, -1, 1)
    # Instead of one word it would almost as well write each of eight others.
    others = g.constant([19.5 if 0 < i < 9 else 0.0 for i in range(scores)], F32)
    unsure = g('Mul', g('Unsqueeze', g.cast(g.equals(token, CREDIT), F32), g.constant(2)), others)
    # Nor does it know when a stutter ended: later is almost as likely.
    times = g.constant([19.5 if i > ZERO + 100 else 0.0 for i in range(scores)], F32)
    timeless = g('Mul', g('Unsqueeze', g.cast(g.equals('input_ids', STUTTER), F32), g.constant(2)), times)
    said = g('Mul', g.one_hot(token, scores), g.constant(20.0, F32))
    g('Add', g('Add', said, unsure), timeless, out='logits')
    g.save(f'{folder}/onnx/decoder_with_past_model_int8.onnx',
           [('input_ids', I64, ['w', 1]), (past_own, *own_kind), (past_others, *others_kind),
            ('cache_position', I64, [1])],
           [('logits', F32, ['w', 1, scores]), ('present' + own, F32, ['w', 1, 'q', 1])])

    # Tied to 30 s as the real ones are, by the table of its positions: a state is a band of two frames plus its place.
    g = Graph()
    places = struct.pack('<1500f', *range(1500))
    g.constants.append(helper.make_tensor('embed_positions.weight', F32, [1500, 1], places, raw=True))
    band = g.cut(g.cut('input_features', 1, 10, 11), 2, 0, step=2)
    # Before that a layer's last product, by one, as the tool writes it that makes 8 bits of a model.
    states, product = '/Transpose_output_0', '/layers.0/fc2/MatMul_output_0'
    g('Transpose', band, perm=[0, 2, 1], out=states)
    quantized = [states + part for part in ('_quantized', '_scale', '_zero_point')]
    g.nodes.append(helper.make_node('DynamicQuantizeLinear', [states], quantized))
    one, nothing = g.constant([1], TensorProto.INT8, [1, 1]), g.constant(0, TensorProto.INT8, [])
    g('MatMulInteger', quantized[0], one, quantized[2], nothing, out=product + '_output_quantized')
    g('Mul', g.cast(product + '_output_quantized', F32), quantized[1], out=product)
    g('Add', product, 'embed_positions.weight', out='last_hidden_state')
    g.save(f'{folder}/onnx/tied_encoder.onnx', [('input_features', F32, ['w', 80, 3000])],
           [('last_hidden_state', F32, ['w', 1500, 1])])

    # The vocabulary writes each byte of UTF-8 as one visible character.
    visible = [*range(33, 127), *range(161, 173), *range(174, 256)]
    hidden = [byte for byte in range(256) if byte not in visible]
    character = {byte: chr(byte) for byte in visible} | {byte: chr(256 + i) for i, byte in enumerate(hidden)}
    written = lambda text: ''.join(character[byte] for byte in text.replace('▁', ' ').encode())
    files = {
        'vocab.json': {written(text): number for number, text in enumerate(TOKENS)},
        'added_tokens.json': {text: COUNT + i for i, text in enumerate(SPECIAL)},
        'config.json': {'num_mel_bins': 80},
    }
    for name, content in files.items():
        with open(f'{folder}/{name}', 'w', encoding='utf-8') as file:
            json.dump(content, file, indent=0)


if __name__ == '__main__':
    here = os.path.dirname(os.path.abspath(__file__))
    target = sys.argv[1] if len(sys.argv) > 1 else os.path.join(here, '..', 'data', 'tiny-speech')
    write_preprocessors(f'{target}/resources')
    write_voice_detector(f'{target}/resources/silero/vad.onnx')
    write_gigaam_ctc(f'{target}/models/asr/dornvik_gigaam-v3-onnx')
    write_gigaam_rnnt(f'{target}/models/asr/velmora_gigaam-v4-rnnt-onnx')
    write_nemo_tdt(f'{target}/models/asr/dornvik_parakeet-tdt-0.6b-v3-onnx')
    write_whisper(f'{target}/models/whisper-onnx/onnx-community_whisper-base')
