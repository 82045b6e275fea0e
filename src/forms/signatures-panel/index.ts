export { SealBadge, SignatureBadge } from "./badges";
export { SignaturesPanel } from "./SignaturesPanel";
export { signatureLabel } from "./signatureTexts";
