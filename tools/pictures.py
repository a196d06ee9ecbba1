#!/usr/bin/python3
"""Paints the pictures of the pages: forty wallpapers with thumbnails, the still aurora, the application icon.

Every picture comes from a fixed seed, so each set-up gives the same ones. Existing files are left alone
unless this script changed.
"""
import colorsys
import hashlib
import sys
from concurrent.futures import ProcessPoolExecutor
from pathlib import Path

import numpy as np
from PIL import Image

ROOT = Path(__file__).resolve().parent.parent
UI = ROOT / 'ui'
WALLPAPERS = UI / 'wallpapers'
STAMP = WALLPAPERS / 'thumb' / '.stamp'

SIZE = (2560, 1440)
THUMB = (176, 100)
FIELD = (640, 360)   # gradients are smooth: painted small in floating point, then enlarged

# series: numbers, arcs of the colour wheel a picture keeps to, saturation, lightness of ground and spots
SERIES = {
    'beautiful-blue': ((1, 2, 3, 4, 5, 6), ((190, 238), (205, 252)), .74, .26, .64),
    'deep-dusk': ((1, 6, 7, 13, 16, 17, 18, 22, 24, 29), ((225, 300), (260, 350), (285, 385)), .56, .12, .48),
    'green-glory': ((1, 2, 5, 8, 10, 11, 16, 17), ((120, 175), (135, 190)), .52, .20, .60),
    'pretty-in-pink': ((1, 2, 3, 4, 5, 6), ((290, 350), (320, 385)), .70, .46, .80),
    'vibrant-vista': ((1, 4, 6, 13, 16, 19, 21, 22, 23, 28), ((170, 265), (235, 330), (285, 395), (325, 405)), .86, .38, .66),
}


def seeded(name):
    return np.random.default_rng(int.from_bytes(hashlib.sha256(name.encode()).digest()[:8], 'little'))


def linear(hue, saturation, lightness):
    """A colour in linear light, where mixing two of them gives no muddy middle."""
    rgb = np.array(colorsys.hls_to_rgb(hue % 360 / 360, lightness, saturation))
    return rgb ** 2.2


def gradient(name):
    series = name.rsplit('-', 1)[0]
    numbers, arcs, saturation, ground, light = SERIES[series]
    rng = seeded(name)
    start, end = arcs[numbers.index(int(name[-3:])) % len(arcs)]
    span = end - start
    width, height = FIELD
    y, x = np.mgrid[0:height, 0:width].astype(np.float32)
    x, y = x / width * 16 / 9, y / height
    # A slow bend of the plane keeps the spots from being plain circles.
    bend = rng.uniform(0, 2 * np.pi, 4)
    x2 = x + .12 * np.sin(2.1 * y + bend[0]) + .05 * np.sin(4.3 * y + bend[1])
    y2 = y + .12 * np.sin(1.7 * x + bend[2]) + .05 * np.sin(3.9 * x + bend[3])
    picture = np.empty((height, width, 3), np.float32)
    picture[:] = linear(start + span * rng.uniform(.2, .8), saturation, ground)
    for spot in range(int(rng.integers(4, 7))):
        cx, cy = rng.uniform(-.1, 1.88), rng.uniform(-.1, 1.1)
        radius = rng.uniform(.35, .75)
        stretch = rng.uniform(.7, 1.4)
        distance = ((x2 - cx) / stretch) ** 2 + (y2 - cy) ** 2
        share = np.exp(-distance / radius ** 2)[..., None] * rng.uniform(.55, .95)
        color = linear(start + span * rng.uniform(0, 1), saturation, light if spot % 3 else ground * .7)
        picture += (color - picture) * share
    return picture


def enlarge(picture, size):
    planes = [Image.fromarray(picture[..., c]).resize(size, Image.BICUBIC) for c in range(3)]
    return np.stack([np.asarray(plane) for plane in planes], -1)


def dithered(picture, rng, strength=1.6):
    """To eight bits with fine grain: without it the slow gradients would show steps."""
    height, width, _ = picture.shape
    grain = rng.random((height, width, 1), np.float32) + rng.random((height, width, 1), np.float32) - 1
    bits = np.clip(picture, 0, 1) ** (1 / 2.2) * 255 + grain * strength
    return Image.fromarray(np.clip(bits + .5, 0, 255).astype(np.uint8))


def paint_wallpaper(name):
    field = gradient(name)
    dithered(enlarge(field, SIZE), seeded(name + ' grain')).save(
        WALLPAPERS / f'{name}.jpg', quality=84, subsampling=0, optimize=True)
    dithered(enlarge(field, THUMB), seeded(name), .5).save(WALLPAPERS / 'thumb' / f'{name}.jpg', quality=88)


# ---- the still aurora: one frame of the pages' moving background ---------------------------------

AURORA = (1920, 1200)
TEALS = [np.array([int(c[i:i + 2], 16) for i in (0, 2, 4)]) / 255
         for c in ('031C26', '0E4A66', '146E8C', '1C93B0', '3EA8C4')]


def cell(x, y):
    px, py = np.mod(x * 234.34, 1), np.mod(y * 435.345, 1)
    add = px * (px + 34.23) + py * (py + 34.23)
    return np.mod((px + add) * (py + add), 1)


def noise(x, y):
    ix, iy = np.floor(x), np.floor(y)
    fx, fy = x - ix, y - iy
    fx, fy = fx * fx * (3 - 2 * fx), fy * fy * (3 - 2 * fy)
    top = cell(ix, iy) * (1 - fx) + cell(ix + 1, iy) * fx
    return top * (1 - fy) + (cell(ix, iy + 1) * (1 - fx) + cell(ix + 1, iy + 1) * fx) * fy


def fractal(x, y):
    total, amplitude = 0, .5
    for _ in range(5):
        total = total + amplitude * noise(x, y)
        x, y, amplitude = x * 2.03 + 17, y * 2.03 + 9.2, amplitude / 2
    return total


def smooth(x):
    x = np.clip(x, 0, 1)
    return x * x * (3 - 2 * x)


def paint_aurora(time=96.0, seed=6099):
    width, height = AURORA
    y, x = np.mgrid[0:height, 0:width]
    x, y = (x - width / 2) / height * .9, (height / 2 - y) / height * .9
    curtain = fractal(x * 2 + time * .15 + seed, y * .6 - time * .05 + seed)
    band = fractal(x * 3.5 - time * .1, curtain * 2)
    glow = np.clip(smooth((band - .15) / .7) * (1 - np.abs(y) * .7), 0, 1)[..., None] * 4
    picture = np.broadcast_to(TEALS[0], (height, width, 3))
    for step, color in enumerate(TEALS[1:]):
        picture = picture + (color - picture) * smooth(glow - step)
    picture = (picture - .5) * 1.6 + .5
    to_yiq = np.array([[.299, .587, .114], [.596, -.274, -.322], [.211, -.523, .312]])
    to_rgb = np.array([[1, .956, .621], [1, -.272, -.647], [1, -1.106, 1.703]])
    turn = np.array([[1, 0, 0], [0, np.cos(.12), -np.sin(.12)], [0, np.sin(.12), np.cos(.12)]])
    picture = np.clip(picture @ (to_rgb @ turn @ to_yiq).T, 0, 1)
    dithered(picture ** 2.2, seeded('aurora'), 2).save(UI / 'aurora.jpg', quality=86, subsampling=0, optimize=True)


# ---- the application icon ---------------------------------------------------------------------------

ICON_SIZES = (16, 24, 32, 48, 64, 128, 256, 512)


STROKES = (((.335, .25), (.335, .75)), ((.68, .27), (.46, .5)), ((.46, .5), (.68, .73)))


def icon(size):
    """A letter of three round strokes on a teal tile, from exact distances at four times the size."""
    side = size * 4
    y, x = (np.mgrid[0:side, 0:side] + .5) / side

    def cover(distance):
        return np.clip(.5 - distance * side, 0, 1)[..., None]

    def to_stroke(start, end):
        (ax, ay), (bx, by) = start, end
        along = np.clip(((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2), 0, 1)
        return np.hypot(x - ax - along * (bx - ax), y - ay - along * (by - ay))

    slope = smooth((x + y) * .55)[..., None]
    top, bottom = np.array([.19, .72, .83]) ** 2.2, np.array([.03, .22, .32]) ** 2.2
    shine = np.exp(-((x - .28) ** 2 + (y - .08) ** 2) / .12)[..., None] * .12
    ground = top + (bottom - top) * slope + shine
    thickness = .056 if size <= 24 else .047
    letter = cover(np.min([to_stroke(*stroke) for stroke in STROKES], 0) - thickness)
    color = ground + (np.array([.87, .965, 1]) - ground) * letter
    corner = .27
    far_x, far_y = np.abs(x - .5) - .5 + corner, np.abs(y - .5) - .5 + corner
    tile = cover(np.hypot(np.maximum(far_x, 0), np.maximum(far_y, 0)) - corner)
    pixels = np.concatenate([np.clip(color, 0, 1) ** (1 / 2.2), tile], -1) * 255 + .5
    return Image.fromarray(pixels.astype(np.uint8), 'RGBA').resize((size, size), Image.LANCZOS)


def paint_icons():
    folder = ROOT / 'resources' / 'icons'
    folder.mkdir(parents=True, exist_ok=True)
    for size in ICON_SIZES:
        icon(size).save(folder / f'korvel-{size}.png', optimize=True)
    icon(128).save(UI / 'favicon.png', optimize=True)


def main():
    fingerprint = hashlib.sha256(Path(__file__).read_bytes()).hexdigest()
    names = [f'{series}-{number:03}' for series, (numbers, *_) in SERIES.items() for number in numbers]
    wanted = [WALLPAPERS / f'{name}.jpg' for name in names] + [UI / 'aurora.jpg', UI / 'favicon.png']
    if STAMP.exists() and STAMP.read_text() == fingerprint and all(path.exists() for path in wanted):
        return
    STAMP.parent.mkdir(parents=True, exist_ok=True)
    with ProcessPoolExecutor() as pool:
        jobs = [pool.submit(paint_aurora), pool.submit(paint_icons)]
        jobs += [pool.submit(paint_wallpaper, name) for name in names]
        for job in jobs:
            job.result()
    STAMP.write_text(fingerprint)


if __name__ == '__main__':
    sys.exit(main())
