export { appearancePlacement, boxEntry, matrixEntry } from "./appearancePlacement";
export { type ImageDraw, type ImagePlace, MatrixFollower } from "./drawnPictures";
export { countJpegScans, decodeJpeg } from "./jpeg";
export { MAX_IMAGES, optimiseImages, type ScannedImage, scanImages } from "./optimiseImages";
export { bytesOf, jpegTransform } from "./pictureFacts";
export type { ImageDetail, ImageOptions, ImageResult, LargestImage } from "./pictureReport";
export { downsample, psnr } from "./pixels";
export { clampedDpi, clampedQuality } from "./recompression";
