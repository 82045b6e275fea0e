export { CardHead, FactRow } from "./Card";
