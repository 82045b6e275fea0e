export { pickImageToAdd, replaceSelectedImage, saveSelectedImage } from "./pictures";
export { clearSnip, copySnip, cropPageToSnip, downloadSnip, makePageFromSnip, setSnipOptions } from "./snips";
