export {
  joinedTexts,
  layerOf,
  type MarkedStretch,
  type PageContent,
  type PageItem,
  type ReadingLimits,
  readPageContent,
  type TextItem,
  visitPageContent,
  withoutContentId,
} from "./pageContent";
