export {
  joinedTexts,
  layerOf,
  type MarkedStretch,
  type PageContent,
  type PageItem,
  type ReadingLimits,
  readPageContent,
  type TaggableText,
  visitPageContent,
  withoutContentId,
} from "./pageContent";
