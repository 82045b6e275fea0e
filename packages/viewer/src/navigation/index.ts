export { type AddressCheck, checkLinkAddress, isRelativePdfPath, LINK_SCHEMES } from "@quorvel/core/links/linkAddress";
export {
  isLinkElement,
  type LinkRecord,
  type LinkTarget,
  linkFromXfdf,
  linkToXfdf,
  type PagePlace,
} from "@quorvel/core/links/linkRecord";
export * from "./cornerPlacement";
export * from "./links";
export * from "./pageLinks";
export * from "./textLinks";
export * from "./zooming";
