export { type ChosenFace, chooseFace, type FaceStyle, standardCanShow, standardFontName } from "./chooseFace";
export { fontsOfPages, listDocumentFonts, parseFontName, type UsedFont } from "./documentFonts";
export { type FaceOffer, greekFaceNeeded, latinFaceNeeded, listTextFaces } from "./faceOffers";
export { encodeText, type FaceUse, measureText } from "./faceUse";
export { missingFaceNote, writableText } from "./writableText";
