export { Menu, MenuButtonRow, type MenuHeading, type MenuItem, type MenuRow } from "./Menu";
export { MenuButton } from "./MenuButton";
