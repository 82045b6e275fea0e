export { followLink, followRemoteTarget, openWebLink } from "./following";
export { findLinkById, followLinks, pageLinksOf, readPageLinksOf, refreshLinks, setHotLink } from "./frontLinks";
export { addLinkFromSelection, addLinkOver, openLinkDialog, removeLink, setLinkTarget } from "./linkMarkups";
