export * from "./packageXml";
export { ZipError, ZipPackage } from "./zipPackage";
