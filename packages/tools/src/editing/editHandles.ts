export * from "./edit-handles";
