export { answerSearchIndexes } from "./answerSearchIndexes";
