export { answerBesideDrawing } from "./answerBesideDrawing";
