export { QuantitiesPanel } from "./QuantitiesPanel";
