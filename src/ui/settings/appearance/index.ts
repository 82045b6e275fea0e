export { ThemeColours } from "./ThemeColours";
