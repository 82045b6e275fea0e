export { run } from "./signedFiles.bench";
