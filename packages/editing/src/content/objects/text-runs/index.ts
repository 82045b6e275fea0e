export { type RunEdit, type RunEditResult, replaceTextRun, standardSubstituteFont } from "./replaceTextRun";
export {
  type EmbeddedFaceUse,
  hasLatinFace,
  hasScriptFace,
  latinFaceFor,
  type ScriptName,
  scriptFaceOf,
  setLatinFace,
  setScriptFace,
} from "./textFaces";
export { defaultTextStyle, type TextStyle } from "./textStyle";
export { cleanLinkAddress, normaliseLink } from "./typedLinks";
