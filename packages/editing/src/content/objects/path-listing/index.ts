export { listPagePaths, type PathList, type PathWalk, type PathWalkOptions, walkPagePaths } from "./pagePaths";
