export { freeCanvas, freePixels } from "./freeCanvas";
export { type PagePicture, PagePictureStore, type PagePictureStoreOptions } from "./pagePictureStore";
export { PictureCache, type PictureCacheOptions } from "./pictureCache";
