/** Lies in each build, with the notices that the licences of the software in it ask for. */
export const licencesFile = "licences.txt";

/** What those who build the system for others may fill in; an empty text drops its sentence. */
export const buildSettings: Record<
  | "sources"
  | "pluginSources"
  | "funding"
  | "contrastToNoise"
  | "manual"
  | "presentation"
  | "videos"
  | "introduction"
  | "developerManual"
  | "earlierSoftware"
  | "regions"
  | "parcellations"
  | "support"
  | "downloads"
  | "dicomConverter"
  | "fileServerManual"
  | "testData",
  string
> = {
  /** The public address of the system's source code. */
  sources: "",
  /** The public address of the processing library's GPL plug-in. */
  pluginSources: "",
  /** Whom the About text thanks for paying for the work. */
  funding: "",
  /** An https address that explains the contrast-to-noise ratio of an image. */
  contrastToNoise: "",
  /** The address of the manual's start page. */
  manual: "",
  /** The address of slides that give an overview. */
  presentation: "",
  /** The address of the channel with videos about the system. */
  videos: "",
  /** The https address of a player for the introductory video, which begins at once. */
  introduction: "",
  /** The address of the documentation for developers. */
  developerManual: "",
  /** The home page of the software that came before this system. */
  earlierSoftware: "",
  /** The regions that the connectivity viewer starts with: a label image among the system's images. */
  regions: "Tovan_1mm_ras.nii.gz",
  /** An address with further files of regions. */
  parcellations: "",
  /** Where users help each other. */
  support: "",
  /** The folder of the desktop program's installers. */
  downloads: "",
  /** The home page of the program that converts DICOM files. */
  dicomConverter: "https://github.com/rordenlab/dcm2niix",
  /** Tells how to start a file server. */
  fileServerManual: "",
  /**
   * The web site (scheme and host) with the data of the regression checks in its folder "test"; the
   * server that the pages come from when this is empty.
   */
  testData: "",
};
