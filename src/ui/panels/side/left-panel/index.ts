export { keepThumbnailsReady } from "../pages/thumbnailsAhead";
export { LeftSidePanel } from "./LeftSidePanel";
