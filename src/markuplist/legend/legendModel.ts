/** The table that lists what a drawing's markups stand for: its settings, its rows and what is drawn of them. */
export * from "./legendContents";
export * from "./legendRows";
export * from "./legendSettings";
