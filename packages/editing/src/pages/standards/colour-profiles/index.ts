export { embedProfile, PDFX_PROFILE_SHA256, writePressIntent, writeScreenIntent } from "./outputIntents";
export { cmykProfileInfo, makeCmm } from "./pressProfile";
export { isProfile, profileSpace } from "./profileFile";
export { srgbProfile } from "./srgbProfile";
