export * from "./dates";
export * from "./defaultStyles";
export * from "./pictures";
export * from "./prefixes";
export * from "./types";
export * from "./vocabulary";
export * from "./xfdfReader";
