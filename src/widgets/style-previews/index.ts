export * from "./stylePreviews";
