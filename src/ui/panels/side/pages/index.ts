export { PagesPanel } from "./PagesPanel";
