export { clipboardImage } from "./clipboardImage";
export { extractPages } from "./extracting";
export { insertFiles, insertFromClipboard, insertFromFile, replacePages } from "./inserting";
export { partOfDrawing } from "./partOfDrawing";
export { renderSourceThumb } from "./sourcePictures";
export { isPicture, readSource, readSources, SOURCE_LIMITS } from "./sources";
