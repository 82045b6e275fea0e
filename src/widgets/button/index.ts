export { Button } from "./Button";
export { onFirstClick } from "./onFirstClick";
