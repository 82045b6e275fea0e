export {
  type Destination,
  DestinationLookup,
  destinationList,
  destinationName,
  isView,
  listWithView,
  resolveDest,
  storedView,
} from "./destination";
export { DestinationNames, NAME_LIMITS, type NameList } from "./destinationNames";
export {
  type DestinationPlace,
  destinationPlace,
  fileSpecificationPath,
  type LinkContext,
  type NamedDestination,
  namedDestinationsOf,
  type RemoteLinkTarget,
  remapPageLinks,
  removeDeadLinks,
  retargetRemoteLinks,
} from "./links";
export { NameClaims } from "./nameClaims";
export { buildNameTree, flattenNameTree, keyBytes, type NameEntry, type NameTree } from "./nameTree";
export { settleNumberedPages } from "./numberedPages";
