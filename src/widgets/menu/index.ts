export { Menu, type MenuItem, type MenuRow } from "./Menu";
export { MenuButton } from "./MenuButton";
