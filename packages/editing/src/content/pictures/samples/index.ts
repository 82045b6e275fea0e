export type { DecodedJpeg, JpegCodec } from "./decodedPicture";
