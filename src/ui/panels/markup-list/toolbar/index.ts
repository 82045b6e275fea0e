export { BesideTablePopup, usePopupToggle } from "./BesideTablePopup";
export { FilterMenu } from "./FilterMenu";
export { GroupMenu } from "./GroupMenu";
