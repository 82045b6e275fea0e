export type { FindResource } from "./colourSpaces";
export { decodeImageXObject } from "./imageObject";
export { decodeJpegPicture, isJpeg } from "./jpeg";
export { decodePng, encodePng, PNG_SIGNATURE } from "./png";
