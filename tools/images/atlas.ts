/**
 * Makes the atlas of the brain, which tells the lobe, region, network and Brodmann area of each
 * place.
 */
import { forEachVoxel, origin, size, voxelCount, type SampleInMm } from "./commongrid.js";
import { findNearest } from "./masks.js";

export interface Atlas {
  /**
   * From 1 to 10 on the right, from 11 to 20 on the left. Here and below, 0 means outside of the
   * atlas.
   */
  lobes: Uint8Array;
  /** The region's number, which is the same on both sides. */
  regions: Uint8Array;
  networks: Uint8Array;
  areas: Uint8Array;
}

const lobe = {
  prefrontal: 1,
  motorStrip: 2,
  insula: 3,
  parietal: 4,
  temporal: 5,
  occipital: 6,
  limbic: 7,
  cerebellum: 8,
  subcortical: 9,
  brainstem: 10,
};
const network = {
  motor: 1,
  cingularOpercular: 3,
  auditory: 4,
  defaultMode: 5,
  visual: 7,
  frontalParietal: 8,
  salience: 9,
  subcortical: 10,
  ventralAttention: 11,
  dorsalAttention: 12,
};
/** Codes for parts of the brain that Brodmann didn't number. They are among his own numbers. */
const area = {
  insula: 13,
  auditory: 41,
  caudate: 48,
  putamen: 49,
  thalamus: 50,
  pallidum: 51,
  accumbens: 52,
  amygdala: 53,
  hippocampus: 54,
  hypothalamus: 55,
  cerebellum: 57,
  brainstem: 58,
  // Brodmann numbered these two, but they are mostly missing in our map. Area 43 is counted as area
  // 1.
  rolandicOperculum: 1,
  supramarginal: 40,
};

type Codes = [lobe: number, network: number, area?: number];

/**
 * The codes of the regions, each for both sides: first the pairs of AAL in its order, then regions
 * that AAL has without sides or not at all. If the area is missing here, it comes from Brodmann's
 * map.
 */
const regionCodes: Codes[] = [
  [lobe.motorStrip, network.motor], // precentral
  [lobe.prefrontal, network.defaultMode], // superior frontal
  [lobe.prefrontal, network.defaultMode], // its orbital part
  [lobe.prefrontal, network.frontalParietal], // middle frontal
  [lobe.prefrontal, network.frontalParietal], // its orbital part
  [lobe.prefrontal, network.cingularOpercular], // inferior frontal, opercular
  [lobe.prefrontal, network.ventralAttention], // triangular
  [lobe.prefrontal, network.defaultMode], // orbital
  [lobe.motorStrip, network.motor, area.rolandicOperculum],
  [lobe.motorStrip, network.motor], // supplementary motor
  [lobe.prefrontal, network.defaultMode], // olfactory
  [lobe.prefrontal, network.defaultMode], // medial superior frontal
  [lobe.prefrontal, network.defaultMode], // medial orbital
  [lobe.prefrontal, network.defaultMode], // gyrus rectus
  [lobe.insula, network.salience, area.insula],
  [lobe.limbic, network.salience], // anterior cingulate
  [lobe.limbic, network.cingularOpercular], // middle cingulate
  [lobe.limbic, network.defaultMode], // posterior cingulate
  [lobe.limbic, network.defaultMode, area.hippocampus],
  [lobe.limbic, network.defaultMode], // parahippocampal
  [lobe.limbic, network.subcortical, area.amygdala],
  [lobe.occipital, network.visual], // calcarine
  [lobe.occipital, network.visual], // cuneus
  [lobe.occipital, network.visual], // lingual
  [lobe.occipital, network.visual], // superior occipital
  [lobe.occipital, network.visual], // middle occipital
  [lobe.occipital, network.visual], // inferior occipital
  [lobe.temporal, network.visual], // fusiform
  [lobe.parietal, network.motor], // postcentral
  [lobe.parietal, network.dorsalAttention], // superior parietal
  [lobe.parietal, network.frontalParietal], // inferior parietal
  [lobe.parietal, network.ventralAttention, area.supramarginal],
  [lobe.parietal, network.defaultMode], // angular
  [lobe.parietal, network.defaultMode], // precuneus
  [lobe.motorStrip, network.motor], // paracentral lobule
  [lobe.subcortical, network.subcortical, area.caudate],
  [lobe.subcortical, network.subcortical, area.putamen],
  [lobe.subcortical, network.subcortical, area.pallidum],
  [lobe.subcortical, network.subcortical, area.thalamus],
  [lobe.temporal, network.auditory, area.auditory], // Heschl
  [lobe.temporal, network.auditory], // superior temporal
  [lobe.temporal, network.defaultMode], // its pole
  [lobe.temporal, network.defaultMode], // middle temporal
  [lobe.temporal, network.defaultMode], // its pole
  [lobe.temporal, network.frontalParietal], // inferior temporal
  // Each lobule of the cerebellum belongs to a network of the cortex.
  [lobe.cerebellum, network.frontalParietal, area.cerebellum], // crus 1
  [lobe.cerebellum, network.defaultMode, area.cerebellum], // crus 2
  [lobe.cerebellum, network.motor, area.cerebellum], // 3
  [lobe.cerebellum, network.motor, area.cerebellum], // 4 and 5
  [lobe.cerebellum, network.motor, area.cerebellum], // 6
  [lobe.cerebellum, network.dorsalAttention, area.cerebellum], // 7b
  [lobe.cerebellum, network.motor, area.cerebellum], // 8
  [lobe.cerebellum, network.defaultMode, area.cerebellum], // 9
  [lobe.cerebellum, network.motor, area.cerebellum], // 10
  [lobe.cerebellum, network.motor, area.cerebellum], // vermis
  [lobe.subcortical, network.subcortical, area.hypothalamus],
  [lobe.subcortical, network.subcortical, area.accumbens],
  [lobe.brainstem, network.subcortical, area.brainstem],
];
const region = { vermis: 55, hypothalamus: 56, accumbens: 57, brainstem: 58 };

/**
 * Regions for parts of jhu189, by the numbers of their left sides. Those of the right sides are 1
 * higher.
 */
const jhuRegions = new Map([
  [85, region.hypothalamus],
  [89, region.accumbens],
  [91, region.brainstem], // red nucleus
  [93, region.brainstem], // substantia nigra
  [97, region.brainstem], // cerebral peduncle
  [99, region.brainstem], // midbrain
  [101, region.brainstem], // corticospinal tract
  [103, region.brainstem], // superior cerebellar peduncle
  [107, region.brainstem], // pontine crossing tract
  [109, region.brainstem], // inferior cerebellar peduncle
  [111, region.brainstem], // medial lemniscus
  [113, region.brainstem], // pons
  [115, region.brainstem], // medulla
]);
/**
 * The slice at which the medulla of jhu189 ends, in millimetres. The template's medulla goes
 * further down.
 */
const medullaEnd = -48;
const jhuVentricles = { first: 171, last: 181 };

/**
 * Areas of the source that are missing in our table, and the neighbouring areas that replace them.
 */
const joinedAreas = new Map([
  [2, 1],
  [3, 1],
  [43, 1],
  [26, 30],
  [29, 30],
  [27, 30],
  [28, 34],
  [35, 36],
  [42, 41],
]);
/** The number of the source's large area around the insula, which doesn't distinguish its parts. */
const unknownArea = 48;

/** Gives voxels without a value the value of the nearest one, if `isNear` accepts it. */
function spread(
  values: Uint8Array,
  isNear: (place: number, squaredDistance: number) => boolean,
): void {
  const { places, squares } = findNearest(values);
  places.forEach((nearest, place) => {
    if (nearest !== place && isNear(place, squares[place])) values[place] = values[nearest];
  });
}

/** For each region, the most frequent area of its voxels. */
function findCommonAreas(regions: Uint8Array, areas: Uint8Array): number[] {
  const counts = Array.from({ length: regionCodes.length + 1 }, () => new Uint32Array(256));
  areas.forEach((number, place) => (counts[regions[place]][number] += number > 0 ? 1 : 0));
  return counts.map((count) => count.indexOf(Math.max(...count)));
}

function makeAreas(brodmann: SampleInMm, regions: Uint8Array): Uint8Array {
  const known = new Uint8Array(voxelCount);
  const isUnknown = new Uint8Array(voxelCount);
  forEachVoxel((place, x, y, z) => {
    if (regions[place] === 0 || regionCodes[regions[place] - 1][2]) return;
    const number = brodmann(x, y, z);
    if (number === unknownArea) isUnknown[place] = 1;
    // The source includes area 31 in area 23, of which it is the upper part.
    else if (number === 23 && y < -30 && z > 32) known[place] = 31;
    else known[place] = joinedAreas.get(number) ?? number;
  });
  const common = findCommonAreas(regions, known);
  const areas = known.map((number, place) => (isUnknown[place] ? common[regions[place]] : number));
  spread(areas, (place) => regions[place] > 0);
  return areas.map((number, place) => regionCodes[regions[place] - 1]?.[2] ?? number);
}

/**
 * Makes the atlas. `aal`, `jhu` and `brodmann` give the labels of AAL, jhu189 and Brodmann's map.
 */
export function makeAtlas(
  aal: SampleInMm,
  jhu: SampleInMm,
  brodmann: SampleInMm,
  brain: Uint8Array,
): Atlas {
  const regions = new Uint8Array(voxelCount);
  const isHollow = new Uint8Array(voxelCount);

  forEachVoxel((place, x, y, z) => {
    if (!brain[place]) return;
    const aalLabel = aal(x, y, z);
    const jhuLabel = jhu(x, y, Math.max(z, medullaEnd));
    const jhuRegion = jhuRegions.get(jhuLabel - 1 + (jhuLabel % 2));
    if (jhuRegion && (aalLabel === 0 || jhuRegion === region.accumbens)) {
      regions[place] = jhuRegion;
    } else if (aalLabel > 0) {
      regions[place] = Math.min(Math.ceil(aalLabel / 2), region.vermis);
    } else if (jhuLabel >= jhuVentricles.first && jhuLabel <= jhuVentricles.last) {
      isHollow[place] = 1;
    }
  });
  spread(regions, (place, square) => {
    if (!brain[place] || isHollow[place]) return false;
    // The sources end above the tips of the temporal lobes, and lack much of the cerebellum.
    const isLow = Math.floor(place / (size[0] * size[1])) < origin[2] - 30;
    return square <= (isLow ? 10 : 3) ** 2;
  });

  const lobes = new Uint8Array(voxelCount);
  forEachVoxel((place, x) => {
    const [code] = regionCodes[regions[place] - 1] ?? [0];
    lobes[place] = code > 0 && x <= 0 ? code + 10 : code;
  });
  return {
    lobes,
    regions,
    networks: regions.map((number) => regionCodes[number - 1]?.[1] ?? 0),
    areas: makeAreas(brodmann, regions),
  };
}

/** The number of each voxel's Brodmann area, plus 100 on the right. */
export function codeAreas({ areas, lobes }: Atlas): Uint8Array {
  return areas.map((area, place) => (area > 0 && lobes[place] <= 10 ? 100 + area : area));
}
