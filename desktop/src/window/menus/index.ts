export { answerMenus } from "./shellActions";
