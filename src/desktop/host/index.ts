export { wireDesktop } from "./wireDesktop";
