export { checkPdfX } from "./checkPdfX";
export { preflightX } from "./preflightX";
