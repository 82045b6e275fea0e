export { workTogether } from "./workTogether";
