export { createKind } from "./pictureFiles";
export { CreateError } from "./sourceFileLimits";
