export { embedProfile, PDFX_PROFILE_SHA256, writePressIntent, writeScreenIntent } from "./outputIntents";
export { cmykProfileInfo, type InkConverter, makeCmm } from "./pressProfile";
export { isProfile, profileSpace } from "./profileFile";
export { screenValue, srgbProfile } from "./srgbProfile";
