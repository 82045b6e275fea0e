export { calculationOrder, fieldPages } from "./fieldNames";
export { fixedLooks } from "./fixedLooks";
export { markupAppearance, markupAppearances } from "./markupAppearance";
export { widgets } from "./pageWidgets";
export { buttonAppearances, widgetAppearances } from "./widgetAppearances";
export type { WidgetDocument } from "./widgetDocument";
export type * from "./widgetRecords";
