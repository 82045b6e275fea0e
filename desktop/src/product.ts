/** The application's name: in titles, message boxes and menus. */
export const PRODUCT = "Quorvel PDF";
