export { APP_INDEX, isAppUrl } from "./appOrigin";
export { guardContents, lockDownSession, serveWebRoot } from "./guards";
