export * from "../../model/moves-and-reactions/stampPictures";
export * from "./dates";
export * from "./defaultStyles";
export * from "./prefixes";
export * from "./types";
export * from "./vocabulary";
export * from "./xfdfReader";
