export { DigitalIdStore } from "./digitalIdStore";
export { isIdRef } from "./idReferences";
