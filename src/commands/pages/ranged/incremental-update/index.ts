export { type AppendEdit, type PageInsert, type PlanSource, planToAppendEdit } from "./appendEdit";
export { type PageEditNotes, type PageEditUpdate, writePageEditUpdate } from "./pageEditUpdate";
