export { answerStreamSaves } from "./answerStreamSaves";
