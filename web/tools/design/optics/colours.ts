/** The colours of light sources and their rays, in the order of the design's sources. */
export const sourceColours = [
  "#e3242b",
  "#f28c28",
  "#2e8b57",
  "#7b3fbf",
  "#1f77b4",
  "#c71585",
  "#8c564b",
  "#17becf",
] as const;
