export {
  colourConverterOf,
  isFourComponentSpace,
  isTintSpace,
  type PictureColour,
  pictureColourOf,
  type SampleColourSpace,
  type SampleConverter,
  sampleColourSpaceOf,
  toRgb,
} from "./colourSpaces";
export {
  type DecodedJpeg,
  type DecodedPicture,
  decodePicture,
  type EncodedScan,
  type FaxParameters,
  hasInvertedDecode,
  isStencilMask,
  type JpegCodec,
  type JpegFrame,
  jpegFrameOf,
} from "./decodedPicture";
export { type PdfFunction, readPdfFunction } from "./pdfFunctions";
export { pictureToRgba } from "./pictureToRgba";
