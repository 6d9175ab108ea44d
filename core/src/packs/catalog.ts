/** One lesson of the library, as `packs/catalog.json` lists it. */
export interface LessonCatalogEntry {
  /** The pack's file under `packs/`. */
  file: string;
  size: number;
  /** The lesson's name in addresses. */
  name: string;
  id: string;
  version: string;
  formatVersion: string;
  /** The engineering direction. */
  group?: string;
  title: Readonly<Record<string, string>>;
  summary?: Readonly<Record<string, string>>;
}
