export {
  endArticleReading,
  isReadingArticle,
  startArticleReading,
  stepArticle,
} from "./articleReading";
export { changeAutoScrollSpeed, isAutoScrolling, startAutoScroll, stopAutoScroll } from "./autoScroll";
export { toggleFullScreen } from "./fullScreen";
export { applyFieldHighlight, wakePageBar } from "./pageBar";
export { notePlace, stepPlaceHistory } from "./placeHistory";
export { setPresentation } from "./presentation";
export { readModeBlocksKey, setReadMode } from "./readMode";
export { visiblePageArea, zoomToSelection } from "./shownPlace";
