export { RequestSignaturesPanel } from "./RequestSignaturesPanel";
