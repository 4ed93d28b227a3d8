/** The colors used by theme-lab.css, each as a custom property. */
export const THEME_LAB_BASE_PALETTE = {
  shell: '#102536',
  ink: '#edf5f7',
  muted: '#adbfcc',
  list: '#1b3649',
  listInk: '#edf5f7',
  listMuted: '#b7c9d5',
  cap: '#26485e',
  row: '#234155',
  selected: '#365b71',
  reader: '#152e3e',
  readerInk: '#ecf3f5',
  readerMuted: '#b4c8d3',
  rail: '#2b4d61',
  railInk: '#eff8fa',
  menu: '#385468',
  menuInk: '#f1f6f8',
  action: '#f2c27d',
  actionInk: '#302213',
  accent: '#8bc6dc',
}

/**
 * The base palette defines which colors exist. Its values have the type string rather than their
 * literal colors, so a style can replace them.
 */
type ThemeLabPalette = typeof THEME_LAB_BASE_PALETTE

export interface ThemeLabStyle {
  /**
   * Identifies the style in `initialStyleId` and `adjacentStyleId`. It isn't a position: the ids
   * have gaps, such as the one between 4 and 7. It must be unique and can't be 0, which stands for
   * the regular style.
   */
  id: number
  name: string
  /** The value of `data-style-study`, which selects the shapes. */
  style: string
  note: string
  light: boolean
  darkList: boolean
  darkReader: boolean
  colors: ThemeLabPalette
}

/**
 * The order of this array is the order in which `adjacentStyleId` steps through the styles. Each
 * style lists only the colors that it replaces. The calls work above the definition of
 * `createStyle` because function declarations are hoisted, but the base palette is a constant and
 * has to be defined before them.
 */
export const THEME_LAB_STYLES: ThemeLabStyle[] = [
  createStyle(1, 'Precision', 'precision', 'Machined corners · inset controls · segmented dock', {
    shell: '#142433',
    list: '#213747',
    cap: '#2d495b',
    row: '#284252',
    selected: '#3e6177',
    reader: '#1b2f3e',
    rail: '#355366',
    action: '#edb978',
  }),
  createStyle(2, 'Soft Sculpt', 'sculpt', 'Raised surfaces · soft squares · pressed selections', {
    shell: '#2a2633',
    ink: '#f4eff6',
    muted: '#c0b6c8',
    list: '#37313f',
    listInk: '#f4eff6',
    listMuted: '#c4bacb',
    cap: '#443d4e',
    row: '#3d3746',
    selected: '#564c62',
    reader: '#332d3b',
    readerInk: '#f5f0f7',
    readerMuted: '#c6bccd',
    rail: '#4b4356',
    railInk: '#f6f1f8',
    menu: '#50475b',
    menuInk: '#f7f3f9',
    action: '#f0b9a4',
    actionInk: '#3a1f16',
    accent: '#dcb0e8',
  }),
  createStyle(3, 'Editorial', 'editorial', 'Ruled rows · square tabs · serif reading', {
    shell: '#191715',
    ink: '#f3ede4',
    muted: '#b9afa2',
    list: '#211e1b',
    listInk: '#f3ede4',
    listMuted: '#bdb3a6',
    cap: '#211e1b',
    row: '#211e1b',
    selected: '#3a332c',
    reader: '#1d1a18',
    readerInk: '#f6f0e7',
    readerMuted: '#c2b8ab',
    rail: '#2c2723',
    railInk: '#f5efe6',
    menu: '#36302a',
    menuInk: '#f7f2ea',
    action: '#e5584b',
    actionInk: '#1f0805',
    accent: '#f08a75',
  }),
  createStyle(4, 'Glasshouse', 'glass', 'Frosted layers · capsule controls · luminous edges', {
    shell: '#0d2b2a',
    list: '#1d4341',
    cap: '#2a5653',
    row: '#244c4a',
    selected: '#3a6d68',
    reader: '#173937',
    rail: '#2d5c58',
    menu: '#3a655f',
    menuInk: '#effaf6',
    action: '#b5f0cf',
    actionInk: '#0f2f22',
    accent: '#8ee8d0',
  }),
  createStyle(7, 'Signal', 'signal', 'Chamfered buttons · etched grid · instrument panels', {
    shell: '#0c1210',
    list: '#161f1b',
    cap: '#22302a',
    row: '#1a2520',
    selected: '#2d4438',
    reader: '#111916',
    rail: '#24342d',
    menu: '#2b3d35',
    menuInk: '#ecfaf2',
    action: '#ffb238',
    actionInk: '#2b1a00',
    accent: '#5ff0a0',
  }),
  createStyle(9, 'Contour', 'contour', 'Wireframe controls · fine rules · generous negative space', {
    shell: '#101322',
    list: '#101322',
    cap: '#101322',
    row: '#101322',
    selected: '#222842',
    reader: '#0d101d',
    rail: '#171b2e',
    menu: '#262c48',
    menuInk: '#f1f3fc',
    action: '#e6e9fb',
    actionInk: '#14182a',
    accent: '#a9b7ff',
  }),
  createStyle(10, 'Titanium', 'titanium', 'Brushed metal · beveled keys · recessed panels', {
    shell: '#2b2e31',
    ink: '#f2f3f4',
    muted: '#bbc0c4',
    list: '#3a3e42',
    listInk: '#f2f3f4',
    listMuted: '#c3c8cc',
    cap: '#4a4f54',
    row: '#404448',
    selected: '#5a6067',
    reader: '#33373a',
    readerInk: '#f4f5f6',
    readerMuted: '#c6cbcf',
    rail: '#50555b',
    railInk: '#f6f7f8',
    menu: '#565c62',
    menuInk: '#f8f9fa',
    action: '#dfe5ea',
    actionInk: '#1d2226',
    accent: '#9fd0e6',
  }),
]

/**
 * Completes a partial palette, so that users of a style find every color in it and need no
 * fallback.
 */
function createStyle(
  id: number,
  name: string,
  style: string,
  note: string,
  colors: Partial<ThemeLabPalette>,
): ThemeLabStyle {
  // The later spread wins. "Precision" replaces `shell` with #142433, for example, but keeps the
  // base `ink` #edf5f7, because it doesn't list that one.
  const palette = { ...THEME_LAB_BASE_PALETTE, ...colors }
  // The three flags are the same for each style created here. A light style would need them as
  // parameters.
  return { id, name, style, note, light: false, darkList: true, darkReader: true, colors: palette }
}

/** The id of the regular style. */
export const ORIGINAL_STYLE_ID = 0

/**
 * Turns a text, or null if there is none, into an id that is known to exist. "7" returns 7 and "0"
 * returns the regular style, while "5" and "abc" return 1, because no style has the id 5 or NaN.
 */
export function initialStyleId(value: string | null): number {
  const id = Number(value)
  // The check of `value` itself is needed because `Number` turns both null and an empty text into
  // 0, which would select the regular style instead of style 1. The text "0" still passes, since
  // it isn't empty.
  return value && (id === ORIGINAL_STYLE_ID || THEME_LAB_STYLES.some((style) => style.id === id)) ? id : 1
}

/** Returns the id of the previous or next style, wrapping around. */
export function adjacentStyleId(id: number, step: 1 | -1): number {
  const ids = THEME_LAB_STYLES.map((style) => style.id)
  const index = ids.indexOf(id)
  // The regular style isn't in the list. From there, a step forward leads to the first style, 1,
  // and a step back to the last one, 10.
  if (index < 0) return ids.at(step > 0 ? 0 : -1)!
  // With seven styles, a step forward from index 6 gives 7 % 7 = 0, the first style. A step back
  // from index 0 gives -1, which the remainder leaves negative and `at` counts from the end.
  return ids.at((index + step) % ids.length)!
}
