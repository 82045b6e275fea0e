export { freeCanvas, freePixels } from "./freeCanvas";
export { type PagePicture, PagePictureStore } from "./pagePictureStore";
export { PictureCache } from "./pictureCache";
