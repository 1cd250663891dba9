"""Repeats the module checks with NumPy, SciPy and NiBabel.

    python3 tools/comparecheckdata.py

Prints how much each stored result of test/module_tests.json differs from theirs: the largest
difference of two values, also as a share of the range of all values. Cases without a line have no
counterpart here.
"""

import json
from pathlib import Path

import nibabel
import numpy as np
from scipy import ndimage, signal

FOLDER = Path(__file__).parent.parent / "test"


def words(text):
    """The flags of a text with their values."""
    parts = text.split()
    return {flag.lstrip("-"): value for flag, value in zip(parts[::2], parts[1::2])}


class Image:
    def __init__(self, name):
        self.file = nibabel.load(FOLDER / name)
        self.voxels = np.asarray(self.file.dataobj).astype(float)
        self.spacing = np.array(self.file.header.get_zooms()[:3], float)


def table(name):
    lines = (FOLDER / name).read_text().splitlines()
    rows = [line for line in lines if not line.startswith("#")]
    return np.array([[float(cell) for cell in row.replace(",", " ").split()] for row in rows])


def transformation(name):
    """A function from places to places, in millimetres, in arrays whose first axis is x, y, z."""
    if not name.endswith(".grd"):
        matrix = table(name)
        return lambda place: np.tensordot(matrix[:3, :3], place, 1) + column(matrix[:3, 3], place)
    lines = (FOLDER / name).read_text().splitlines()
    origin, spacing, size = (np.array(lines[n].split(), float) for n in (2, 4, 6))
    moves = np.array([line.split()[1:] for line in lines[10:]], float)
    shape = tuple(size.astype(int))
    grids = [moves[:, axis].reshape(shape, order="F") for axis in range(3)]

    def bend(place):
        at = (place - column(origin, place)) / column(spacing, place)
        # The control points are already the coefficients of a cubic spline, so they must not be
        # filtered first.
        options = {"order": 3, "prefilter": False, "mode": "nearest"}
        return place + np.array([ndimage.map_coordinates(grid, at, **options) for grid in grids])

    return bend


def column(values, like):
    return np.reshape(values, (3,) + (1,) * (like.ndim - 1))


def places(image):
    indices = np.indices(image.voxels.shape[:3]).astype(float)
    return indices * column(image.spacing, indices)


def mapped(flags, image):
    """Maps the voxels through the transformations of a case; the first one acts first."""
    place = places(image)
    for flag in "xyz":
        if flag in flags:
            place = transformation(flags[flag])(place)
    return place


def smooth(flags):
    image = Image(flags["i"])
    options = {"sigma": 1, "radiusfactor": 2, "inmm": True}
    if "paramfile" in flags:
        options |= json.loads((FOLDER / flags["paramfile"]).read_text())["params"]
    options |= {name: float(flags[name]) for name in ("sigma", "radiusfactor") if name in flags}
    sigmas = options["sigma"] / (image.spacing if options["inmm"] else np.ones(3))
    result = image.voxels
    for axis, sigma in enumerate(sigmas):
        radius = max(1, int(sigma * options["radiusfactor"]))
        result = ndimage.gaussian_filter1d(result, sigma, axis, mode="nearest", radius=radius)
    return result


def correlation(flags):
    weights = table(flags["w"])[:, 0]
    covariance = np.cov(table(flags["i"]).T, aweights=weights)
    deviations = np.sqrt(np.diag(covariance))
    return np.arctanh(np.minimum(covariance / np.outer(deviations, deviations), 0.99999))


def without(series, regressors, weights):
    fit = np.linalg.lstsq(weights * regressors, weights * series, rcond=None)[0]
    return (weights > 0.01) * (series - regressors @ fit)


def weights_of(flags, series):
    return table(flags["w"]) if "w" in flags else np.ones((len(series), 1))


def regress_out(flags):
    series = table(flags["i"])
    return without(series, table(flags["r"]), weights_of(flags, series))


def regress_global(flags):
    """Here weights only select frames."""
    series = table(flags["i"])
    counting = (weights_of(flags, series) > 0.01).astype(float)
    return without(series, series.mean(1, keepdims=True), counting)


def butterworth(flags):
    series = table(flags["i"])
    for name in ("low", "high"):
        if name in flags:
            b, a = signal.butter(2, float(flags[name]), name, fs=1 / float(flags["tr"]))
            start = signal.lfilter_zi(b, a)[:, None] * series[0]
            series = signal.lfilter(b, a, series, axis=0, zi=start)[0]
    return series


def region_means(flags):
    series, regions = Image(flags["i"]).voxels, Image(flags["r"]).voxels
    return np.array([series[regions == n].mean(0) for n in range(1, int(regions.max()) + 1)]).T


def threshold(flags):
    voxels = Image(flags["i"]).voxels
    options = json.loads((FOLDER / flags["paramfile"]).read_text())["params"]
    inside = (voxels >= options["low"]) & (voxels <= options["high"])
    return np.where(inside, options["inval"], 0)


def extract_slice(flags):
    voxels = Image(flags["i"]).voxels
    volume = voxels[..., int(flags.get("frame", 0))] if voxels.ndim == 4 else voxels
    return np.take(volume, int(flags["slice"]), int(flags["plane"]))


def reslice(flags):
    image = Image(flags["i"])
    grid = Image(flags["r"]) if "r" in flags else image
    place = mapped(flags, grid)
    at = place / column(image.spacing, place)
    last = column(np.array(image.voxels.shape) - 1, at)
    # An image ends half a voxel beyond the outermost centres, and a little more for rounding
    # errors.
    inside = ((at >= -0.5005) & (at <= last + 0.5005)).all(0)
    order = int(flags.get("interpolation", 1))
    values = ndimage.map_coordinates(image.voxels, at, order=order, mode="nearest")
    return np.where(inside, values, float(flags.get("backgroundvalue", 0)))


def resample(flags):
    image = Image(flags["i"])
    spacing = np.array([float(flags[name]) for name in ("xsp", "ysp", "zsp")])
    shape = np.array(image.voxels.shape)
    size = np.floor((shape - 1) * image.spacing / spacing + 1e-3).astype(int) + 1
    at = np.indices(size) * column(spacing / image.spacing, np.zeros((3, 1, 1, 1)))
    return ndimage.map_coordinates(image.voxels, at, order=1, mode="nearest")


def glm(flags):
    series, mask = Image(flags["i"]).voxels, Image(flags["mask"]).voxels
    design = table(flags["r"])
    fit = np.linalg.lstsq(design, series.reshape(-1, len(design)).T, rcond=None)[0]
    return fit[0].reshape(mask.shape) * (mask > 0)


def displacement(flags):
    image = Image(flags["i"])
    return np.moveaxis(mapped(flags, image) - places(image), 0, -1)


def clusters(flags):
    voxels = Image(flags["i"]).voxels
    connected = ndimage.generate_binary_structure(3, 1 if flags["oneconnected"] == "true" else 3)
    numbers, count = ndimage.label(voxels >= float(flags["threshold"]), connected)
    sizes = ndimage.sum(numbers > 0, numbers, range(1, count + 1))
    large = [n + 1 for n in range(count) if sizes[n] >= int(flags["size"])]
    if flags.get("outclustno") != "true":
        return np.where(np.isin(numbers, large), voxels, 0)
    return sum((place + 1) * (numbers == n) for place, n in enumerate(large))


def flip(flags):
    voxels = Image(flags["i"]).voxels
    return np.flip(voxels, [axis for axis, name in enumerate("ijk") if f"flip{name}" in flags])


def crop(flags):
    def part(name):
        return slice(int(flags[f"{name}0"]), int(flags[f"{name}1"]) + 1, int(flags.get(f"d{name}", 1)))

    return Image(flags["i"]).voxels[tuple(part(name) for name in "ijkt")]


def blank(flags):
    voxels = Image(flags["i"]).voxels
    box = tuple(slice(int(flags[f"{name}0"]), int(flags[f"{name}1"]) + 1) for name in "ijk")
    result = np.zeros_like(voxels)
    result[box] = voxels[box]
    return result


def binary(flags):
    voxels = Image(flags["i"]).voxels
    return (voxels >= float(flags["low"])) & (voxels <= float(flags["high"]))


def morphology(flags):
    mask = Image(flags["i"]).voxels > 0
    box = np.ones((3, 3, 1 if flags.get("do3d") == "false" else 3), bool)
    mode = flags["mode"]
    if mode == "dilate":
        return ndimage.binary_dilation(mask, box)
    if mode == "erodedilate":
        return ndimage.binary_dilation(ndimage.binary_erosion(mask, box, border_value=1), box)
    if mode == "median":
        share = ndimage.convolve(mask.astype(float), box, mode="constant")
        return share > ndimage.convolve(np.ones(mask.shape), box, mode="constant") / 2
    numbers, _ = ndimage.label(mask, ndimage.generate_binary_structure(3, 1))
    return numbers == numbers[tuple(int(flags[f"seed{name}"]) for name in "ijk")]


def combine(flags):
    first = Image(flags["i"]).voxels * float(flags.get("weight1", 1))
    second = Image(flags["s"]).voxels * float(flags.get("weight2", 1))
    mode = flags["mode"]
    if mode.endswith("append"):
        return np.stack([first, second], -1)
    if mode == "divide":
        return np.divide(first, second, out=np.zeros_like(first), where=np.abs(second) > 0.001)
    return {"add": np.add, "subtract": np.subtract, "multiply": np.multiply}[mode](first, second)


def reduce_frames(flags):
    """Rounds towards zero."""
    voxels = Image(flags["i"]).voxels
    mode = flags["operation"]
    if mode == "meansigma":
        return np.trunc(np.stack([voxels.mean(-1), voxels.std(-1, ddof=1)], -1))
    if mode == "rms":
        return np.trunc(np.sqrt((voxels**2).mean(-1)))
    return np.trunc({"mean": np.mean, "max": np.max, "min": np.min}[mode](voxels, -1))


def highest_intensity(flags):
    return Image(flags["i"]).voxels.max("xyz".index(flags["axis"]))


def mask(flags):
    voxels, chosen = Image(flags["i"]).voxels, Image(flags["m"]).voxels >= float(flags["threshold"])
    return voxels * (~chosen if flags.get("inverse") == "true" else chosen)


def reorient(flags):
    image = Image(flags["i"]).file
    ends = nibabel.orientations.axcodes2ornt(tuple(flags["orient"]))
    turn = nibabel.orientations.ornt_transform(nibabel.io_orientation(image.affine), ends)
    return np.asarray(image.as_reoriented(turn).dataobj)


def shift_scale(flags):
    return (Image(flags["i"]).voxels + float(flags["shift"])) * float(flags["scale"])


def network(flags):
    """A single convolution. The image is surrounded by zeros, but its last slices are repeated."""
    weights = np.fromfile(FOLDER / flags["modelname"] / "weights/kernel.bin", np.float32)
    kernel = weights.reshape(3, 3, -1).transpose(1, 0, 2)
    around = kernel.shape[2] // 2
    voxels = np.pad(Image(flags["i"]).voxels, [(0, 0), (0, 0), (around, around)], "edge")
    result = ndimage.correlate(voxels, kernel, mode="constant")
    return np.trunc(result[..., around : result.shape[2] - around])


COUNTERPARTS = {
    "smoothImage": smooth,
    "computeCorrelation": correlation,
    "regressOut": regress_out,
    "regressGlobal": regress_global,
    "butterworthFilter": butterworth,
    "computeROI": region_means,
    "thresholdImage": threshold,
    "extractFrame": lambda flags: Image(flags["i"]).voxels[..., int(flags["frame"])],
    "extractSlice": extract_slice,
    "resliceImage": reslice,
    "resampleImage": resample,
    "computeGLM": glm,
    "clusterThreshold": clusters,
    "displacementField": displacement,
    "flipImage": flip,
    "cropImage": crop,
    "blankImage": blank,
    "binaryThresholdImage": binary,
    "morphologyFilter": morphology,
    "combineImages": combine,
    "process4DImage": reduce_frames,
    "projectImage": highest_intensity,
    "maskImage": mask,
    "reorientImage": reorient,
    "shiftScaleImage": shift_scale,
    "nnrecon": network,
}


def main():
    cases = json.loads((FOLDER / "module_tests.json").read_text())["testlist"]
    for number, case in enumerate(cases):
        name, flags = case["command"].split(maxsplit=1)
        flags = words(flags)
        # Cubic interpolation is defined differently in SciPy.
        differs = "addgrid" in flags or flags.get("interpolation") == "3"
        if name not in COUNTERPARTS or not case["result"] or differs:
            continue
        target = words(case["test"])["test_target"]
        stored = Image(target).voxels if target.endswith(".gz") else table(target)
        theirs = np.squeeze(np.asarray(COUNTERPARTS[name](flags), float))
        stored = np.squeeze(stored)
        if theirs.shape != stored.shape:
            print(f"{number:3} {name:22} {stored.shape} instead of {theirs.shape}")
            continue
        report(number, name, stored, theirs)

    image = Image("testdata/thr.nii.gz").voxels
    smoothed = ndimage.gaussian_filter(image, 5 * 0.4247, mode="nearest", radius=3)
    report("", "memory test", Image("testdata/thr_sm.nii.gz").voxels, smoothed)


def report(number, name, stored, theirs):
    difference = np.abs(stored - theirs).max()
    print(f"{number:3} {name:22} {difference:10.5f} {difference / np.ptp(theirs):9.6f}")


if __name__ == "__main__":
    main()
