export { CatalogueSection } from "./CatalogueSection";
