export { baseName, cleanFileName, isDeviceName } from "./fileNames";
export * from "./namedDestinations";
