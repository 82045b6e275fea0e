export { installViewInput } from "./installViewInput";
