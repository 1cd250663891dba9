/** The file in each build with the notices that the licences of its software require. */
export const licencesFile = "licences.txt";

/**
 * Settings for people who build the system for others. With an empty text, the sentence that needs
 * it is left out.
 */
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
  /** The sponsor whom the About text thanks. */
  funding: "",
  /** An https address that explains the contrast-to-noise ratio of an image. */
  contrastToNoise: "",
  /** The address of the manual's start page. */
  manual: "",
  /** The address of slides that give an overview. */
  presentation: "",
  /** The address of the channel with videos about the system. */
  videos: "",
  /** The https address of a player that starts the introductory video at once. */
  introduction: "",
  /** The address of the documentation for developers. */
  developerManual: "",
  /** The home page of this system's predecessor. */
  earlierSoftware: "",
  /**
   * The regions with which the connectivity viewer starts: the name of a label image among the
   * system's images.
   */
  regions: "Tovan_1mm_ras.nii.gz",
  /** An address with further files of regions. */
  parcellations: "",
  /** The address of the users' forum. */
  support: "",
  /** The address of the folder with the desktop program's installers. */
  downloads: "",
  /** The home page of the program that converts DICOM files. */
  dicomConverter: "https://github.com/rordenlab/dcm2niix",
  /** The address of instructions for starting a file server. */
  fileServerManual: "",
  /**
   * The web site (scheme and host) that has the data of the regression checks in its folder "test".
   * If this is empty, it is the server from which the pages come.
   */
  testData: "",
};
