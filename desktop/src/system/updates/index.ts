export { answerUpdates } from "./answerUpdates";
export { manualCheckMessage } from "./updateRules";
export { Updates } from "./updates";
