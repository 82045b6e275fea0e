export { followLink, followRemoteTarget, openWebLink } from "./following";
export {
  findLinkById,
  followLinks,
  linkLabel,
  pageLinksOf,
  readPageLinksOf,
  refreshLinks,
  setHotLink,
} from "./frontLinks";
export { addLink, addLinkFromSelection, addLinkOver, openLinkDialog, removeLink, setLinkTarget } from "./linkMarkups";
