/** The available styles. */
export const WORKSPACE_STYLES = [
  'lucent',
  'vector',
  'ember',
  'aperture',
  'alloy',
  'blend',
  'fernhold',
  'tavro',
] as const

/**
 * `classic` is a valid style although the list above leaves it out.
 */
export type WorkspaceStyle = (typeof WORKSPACE_STYLES)[number] | 'classic'

export const WORKSPACE_STYLE_TITLES: Record<WorkspaceStyle, string> = {
  lucent: 'Lucent',
  vector: 'Vector',
  ember: 'Ember',
  aperture: 'Aperture',
  alloy: 'Alloy',
  blend: 'Glass + Depth',
  fernhold: 'Fernhold Night',
  tavro: 'Tavro Depth',
  classic: 'Classic',
}

/**
 * Accepts exactly the keys of the titles, including `classic`. `Object.hasOwn` rejects inherited
 * names such as `toString`, which `in` would accept.
 */
export function isWorkspaceStyle(value: string | null): value is WorkspaceStyle {
  return value !== null && Object.hasOwn(WORKSPACE_STYLE_TITLES, value)
}
