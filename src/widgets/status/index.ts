export { Avatar, KeyCaps, Pill, StatusDot } from "./status";
