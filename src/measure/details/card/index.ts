export { MeasureDetailsCard } from "./MeasureDetailsCard";
