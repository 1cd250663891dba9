/** Names of TIFF fields by tag number, for each kind of directory. */
export type DirectoryKind = "standard" | "exif" | "gps";

/**
 * The same pairs in both directions. `IFD.map` goes from number to name and leaves out numbers
 * without an entry; `IFD.get` goes from name to number and gives undefined for names without one.
 */
export interface TagTable {
  tagsById: ReadonlyMap<number, string>;
  tagsByName: ReadonlyMap<string, number>;
}

/**
 * Pairs of number and name, parsed by `readTable`. A line may break between pairs but not inside
 * one, as a single space must join the number to its name. A number without a name would take the
 * next number instead: "700 32781 ImageID" would name 700 "32781" and lose ImageID. The getters of
 * `TiffIfd` use tag numbers directly, so the names here don't affect decoding.
 */
const standard = `
  254 NewSubfileType 255 SubfileType 256 ImageWidth 257 ImageLength 258 BitsPerSample
  259 Compression 262 PhotometricInterpretation 263 Threshholding 264 CellWidth 265 CellLength
  266 FillOrder 269 DocumentName 270 ImageDescription 271 Make 272 Model 273 StripOffsets
  274 Orientation 277 SamplesPerPixel 278 RowsPerStrip 279 StripByteCounts 280 MinSampleValue
  281 MaxSampleValue 282 XResolution 283 YResolution 284 PlanarConfiguration 285 PageName
  286 XPosition 287 YPosition 288 FreeOffsets 289 FreeByteCounts 290 GrayResponseUnit
  291 GrayResponseCurve 292 T4Options 293 T6Options 296 ResolutionUnit 297 PageNumber
  301 TransferFunction 305 Software 306 DateTime 315 Artist 316 HostComputer 317 Predictor
  318 WhitePoint 319 PrimaryChromaticities 320 ColorMap 321 HalftoneHints 322 TileWidth
  323 TileLength 324 TileOffsets 325 TileByteCounts 326 BadFaxLines 327 CleanFaxData
  328 ConsecutiveBadFaxLines 330 SubIFDs 332 InkSet 333 InkNames 334 NumberOfInks 336 DotRange
  337 TargetPrinter 338 ExtraSamples 339 SampleFormat 340 SMinSampleValue 341 SMaxSampleValue
  342 TransferRange 343 ClipPath 344 XClipPathUnits 345 YClipPathUnits 346 Indexed 347 JPEGTables
  351 OPIProxy 400 GlobalParametersIFD 401 ProfileType 402 FaxProfile 403 CodingMethods
  404 VersionYear 405 ModeNumber 433 Decode 434 DefaultImageColor 512 JPEGProc
  513 JPEGInterchangeFormat 514 JPEGInterchangeFormatLength 515 JPEGRestartInterval
  517 JPEGLosslessPredictors 518 JPEGPointTransforms 519 JPEGQTables 520 JPEGDCTables
  521 JPEGACTables 529 YCbCrCoefficients 530 YCbCrSubSampling 531 YCbCrPositioning
  532 ReferenceBlackWhite 559 StripRowCounts 700 XMP 32781 ImageID 32932 WangAnnotation
  33432 Copyright 33445 MDFileTag 33446 MDScalePixel 33447 MDColorTable 33448 MDLabName
  33449 MDSampleInfo 33450 MDPrepDate 33451 MDPrepTime 33452 MDFileUnits 33550 ModelPixelScaleTag
  33723 IPTC 33918 INGRPacketDataTag 33919 INGRFlagRegisters 33920 IrasBTransformationMatrix
  33922 ModelTiepointTag 34264 ModelTransformationTag 34377 Photoshop 34665 ExifIFD
  34675 ICCProfile 34732 ImageLayer 34735 GeoKeyDirectoryTag 34736 GeoDoubleParamsTag
  34737 GeoAsciiParamsTag 34853 GPSIFD 34908 HylaFAXFaxRecvParams 34909 HylaFAXFaxSubAddress
  34910 HylaFAXFaxRecvTime 37724 ImageSourceData 40965 InteroperabilityIFD 42112 GDAL_METADATA
  42113 GDAL_NODATA 50215 OceScanjobDescription 50216 OceApplicationSelector
  50217 OceIdentificationNumber 50218 OceImageLogicCharacteristics 50706 DNGVersion
  50707 DNGBackwardVersion 50708 UniqueCameraModel 50709 LocalizedCameraModel 50710 CFAPlaneColor
  50711 CFALayout 50712 LinearizationTable 50713 BlackLevelRepeatDim 50714 BlackLevel
  50715 BlackLevelDeltaH 50716 BlackLevelDeltaV 50717 WhiteLevel 50718 DefaultScale
  50719 DefaultCropOrigin 50720 DefaultCropSize 50721 ColorMatrix1 50722 ColorMatrix2
  50723 CameraCalibration1 50724 CameraCalibration2 50725 ReductionMatrix1 50726 ReductionMatrix2
  50727 AnalogBalance 50728 AsShotNeutral 50729 AsShotWhiteXY 50730 BaselineExposure
  50731 BaselineNoise 50732 BaselineSharpness 50733 BayerGreenSplit 50734 LinearResponseLimit
  50735 CameraSerialNumber 50736 LensInfo 50737 ChromaBlurRadius 50738 AntiAliasStrength
  50740 DNGPrivateData 50741 MakerNoteSafety 50778 CalibrationIlluminant1
  50779 CalibrationIlluminant2 50780 BestQualityScale 50784 AliasLayerMetadata`;

/**
 * Used for the directory that field 34665 points to. The standard table lacks 33434, so in a
 * page's own directory that field gets no name in `map`, though `get(33434)` still finds it.
 */
const exif = `
  33434 ExposureTime 33437 FNumber 34850 ExposureProgram 34852 SpectralSensitivity
  34855 ISOSpeedRatings 34856 OECF 34864 SensitivityType 34865 StandardOutputSensitivity
  34866 RecommendedExposureIndex 34867 ISOSpeed 34868 ISOSpeedLatitudeyyy
  34869 ISOSpeedLatitudezzz 36864 ExifVersion 36867 DateTimeOriginal 36868 DateTimeDigitized
  37121 ComponentsConfiguration 37122 CompressedBitsPerPixel 37377 ShutterSpeedValue
  37378 ApertureValue 37379 BrightnessValue 37380 ExposureBiasValue 37381 MaxApertureValue
  37382 SubjectDistance 37383 MeteringMode 37384 LightSource 37385 Flash 37386 FocalLength
  37396 SubjectArea 37500 MakerNote 37510 UserComment 37520 SubsecTime 37521 SubsecTimeOriginal
  37522 SubsecTimeDigitized 40960 FlashpixVersion 40961 ColorSpace 40962 PixelXDimension
  40963 PixelYDimension 40964 RelatedSoundFile 41483 FlashEnergy 41484 SpatialFrequencyResponse
  41486 FocalPlaneXResolution 41487 FocalPlaneYResolution 41488 FocalPlaneResolutionUnit
  41492 SubjectLocation 41493 ExposureIndex 41495 SensingMethod 41728 FileSource 41729 SceneType
  41730 CFAPattern 41985 CustomRendered 41986 ExposureMode 41987 WhiteBalance
  41988 DigitalZoomRatio 41989 FocalLengthIn35mmFilm 41990 SceneCaptureType 41991 GainControl
  41992 Contrast 41993 Saturation 41994 Sharpness 41995 DeviceSettingDescription
  41996 SubjectDistanceRange 42016 ImageUniqueID 42032 CameraOwnerName 42033 BodySerialNumber
  42034 LensSpecification 42035 LensMake 42036 LensModel 42037 LensSerialNumber 42240 Gamma`;

/**
 * Used for the directory that field 34853 points to. Tag 0 is a real field here, so a lookup has
 * to compare the number with undefined, as `IFD.get` does; a plain truth test would lose
 * GPSVersionID.
 */
const gps = `
  0 GPSVersionID 1 GPSLatitudeRef 2 GPSLatitude 3 GPSLongitudeRef 4 GPSLongitude 5 GPSAltitudeRef
  6 GPSAltitude 7 GPSTimeStamp 8 GPSSatellites 9 GPSStatus 10 GPSMeasureMode 11 GPSDOP
  12 GPSSpeedRef 13 GPSSpeed 14 GPSTrackRef 15 GPSTrack 16 GPSImgDirectionRef 17 GPSImgDirection
  18 GPSMapDatum 19 GPSDestLatitudeRef 20 GPSDestLatitude 21 GPSDestLongitudeRef
  22 GPSDestLongitude 23 GPSDestBearingRef 24 GPSDestBearing 25 GPSDestDistanceRef
  26 GPSDestDistance 27 GPSProcessingMethod 28 GPSAreaInformation 29 GPSDateStamp
  30 GPSDifferential 31 GPSHPositioningError`;

/**
 * Runs once for each kind while the module loads. Text that doesn't fit the pattern is skipped
 * without an error. If a number came twice, `tagsById` would keep the later name, while
 * `tagsByName` would have both.
 */
function readTable(text: string): TagTable {
  // Each match takes a whole name, digits included, so the final 1 in "50721 ColorMatrix1 50722"
  // isn't read as a tag. The tags become numbers because a Map doesn't find the key "256" when
  // asked for 256.
  const entries = Array.from(text.matchAll(/(\d+) (\w+)/g), ([, tag, name]) => ({
    tag: Number(tag),
    name,
  }));
  // A Map has no inherited entries, so a name such as "constructor" gives undefined, which it
  // wouldn't with a plain object.
  return {
    tagsById: new Map(entries.map(({ tag, name }) => [tag, name])),
    tagsByName: new Map(entries.map(({ tag, name }) => [name, tag])),
  };
}

/**
 * An `IFD` picks its table by its `kind` at each lookup. The type demands a table for every
 * `DirectoryKind`, so a new kind needs an entry here. The texts must stand above, since they are
 * parsed as soon as this statement runs.
 */
export const tags: Readonly<Record<DirectoryKind, TagTable>> = {
  standard: readTable(standard),
  exif: readTable(exif),
  gps: readTable(gps),
};
