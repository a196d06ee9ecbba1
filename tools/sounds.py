#!/usr/bin/python3
"""Writes the three interface sounds: soft struck glass, up for a start, down for a stop, a chord for "done"."""
import io
import wave
from pathlib import Path

import numpy as np

FOLDER = Path(__file__).resolve().parent.parent / 'resources' / 'sounds'
RATE = 44100

# file: seconds, loudness, notes as (start in seconds, frequency in Hz, strength)
SOUNDS = {
    'start.wav': (.40, .26, ((0, 659.26, .8), (.075, 987.77, 1))),
    'stop.wav': (.46, .26, ((0, 987.77, .8), (.085, 659.26, 1))),
    'done.wav': (1.54, .30, ((0, 523.25, .7), (.10, 659.26, .75), (.20, 783.99, .85), (.32, 1046.50, 1))),
}
# partial: multiple of the note, strength, how fast it dies away
PARTIALS = ((1, 1, 1), (2, .22, 1.6), (3.01, .10, 2.6), (4.2, .05, 4.2))


def note(frequency, samples):
    time = np.arange(samples) / RATE
    fade = 3.6 * RATE / samples
    tone = sum(strength * np.sin(2 * np.pi * frequency * multiple * time) * np.exp(-time * fade * dying)
               for multiple, strength, dying in PARTIALS)
    return tone * (1 - np.exp(-time / .003))   # a strike without a click


def render(seconds, loudness, notes):
    sound = np.zeros(int(seconds * RATE))
    for start, frequency, strength in notes:
        first = int(start * RATE)
        sound[first:] += strength * note(frequency, len(sound) - first)
    # A little room around the notes, from a fixed pattern of fading echoes.
    room = sound.copy()
    for delay, share in ((.023, .16), (.037, .13), (.053, .10), (.071, .08), (.097, .06)):
        shift = int(delay * RATE)
        room[shift:] += share * sound[:-shift]
    tail = min(int(.06 * RATE), len(room))
    room[-tail:] *= np.cos(np.linspace(0, np.pi / 2, tail)) ** 2
    return room / np.abs(room).max() * loudness


def as_wav(samples):
    file = io.BytesIO()
    with wave.open(file, 'wb') as out:
        out.setnchannels(1)
        out.setsampwidth(2)
        out.setframerate(RATE)
        out.writeframes((samples * 32767).astype('<i2').tobytes())
    return file.getvalue()


def main():
    FOLDER.mkdir(parents=True, exist_ok=True)
    for name, sound in SOUNDS.items():
        data, path = as_wav(render(*sound)), FOLDER / name
        if not path.exists() or path.read_bytes() != data:
            path.write_bytes(data)


if __name__ == '__main__':
    main()
