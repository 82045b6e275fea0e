export { answerOutputFolder } from "./answerOutputFolder";
