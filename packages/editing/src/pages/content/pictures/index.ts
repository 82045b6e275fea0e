export { appearancePlacement, boxEntry, matrixEntry } from "./appearancePlacement";
export { type ImageDraw, type ImagePlace, PictureMatrixFollower } from "./drawnPictures";
export { countJpegScans, decodeJpeg } from "./jpeg";
export { MAX_IMAGES, optimiseImages, type ScannedImage, scanImages } from "./optimiseImages";
export { jpegTransform, pictureBytes } from "./pictureFacts";
export type { DownsampleOptions, ImageDetail, ImageResult, LargestImage } from "./pictureReport";
export { downsample, psnr } from "./pixels";
export { colourFamily, type PlainColours, plainColoursOf } from "./plainColours";
export { clampedDpi, clampedQuality } from "./recompression";
