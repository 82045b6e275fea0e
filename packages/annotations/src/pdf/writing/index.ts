export { writeOtherElements } from "./drawingEntries";
export { prepareToJoin } from "./travellingPages";
