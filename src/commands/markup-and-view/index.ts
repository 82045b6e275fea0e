export { goTo } from "@app/state/engine-access";
export * from "./layers";
export * from "./markups";
export * from "./panels";
export * from "./search";
export * from "./undo";
export * from "./view";
