export * from "./channels";
export * from "./commands";
export * from "./files";
export * from "./quorvelDesktop";
export * from "./shell";
export * from "./signing";
