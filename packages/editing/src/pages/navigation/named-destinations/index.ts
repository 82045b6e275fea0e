export { baseName, cleanFileName } from "./fileNames";
export * from "./namedDestinations";
