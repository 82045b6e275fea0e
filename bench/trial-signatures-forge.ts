export { run } from "./forgeries.bench";
