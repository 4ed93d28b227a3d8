/**
 * Suggests a color for a tag from its name, and works out the CSS values with which a tag is
 * drawn. The labels and names of all groups are put into one lookup map when the module loads, and
 * a name is normalized in the same way before it is looked up. A name that isn't in the map gets
 * the last group.
 */
interface TagColor {
  label: string
  color: string
}

interface TagColorGroup extends TagColor {
  /** Tag names that suggest this color, in addition to the label. */
  names: string[]
}

/** The colors to choose from. The last one is suggested for all other names. */
export const TAG_COLOR_SUGGESTIONS: TagColorGroup[] = [
  { label: 'Urgent', color: '#f45b69', names: ['urgent', 'priority', 'high priority', 'critical', 'overdue', 'asap'] },
  {
    label: 'Follow up',
    color: '#fb923c',
    names: ['follow up', 'action', 'action required', 'to do', 'waiting', 'reminder'],
  },
  { label: 'Offers', color: '#facc15', names: ['promotions', 'offers', 'sales', 'deals', 'coupons'] },
  {
    label: 'Money',
    color: '#4ade80',
    names: ['bills', 'bill due', 'receipts', 'finance', 'invoices', 'invoice', 'payments', 'banking'],
  },
  {
    label: 'Orders & travel',
    color: '#2dd4bf',
    names: [
      'orders & shipping',
      'orders and shipping',
      'orders',
      'shipping',
      'delivery',
      'tracking',
      'travel',
      'trips',
    ],
  },
  {
    label: 'Security & systems',
    color: '#60a5fa',
    names: [
      'accounts & security',
      'accounts and security',
      'accounts',
      'security',
      'infra & alerts',
      'infra and alerts',
      'infrastructure',
      'alerts',
      'system alerts',
      'verification',
    ],
  },
  {
    label: 'Work & career',
    color: '#a78bfa',
    names: ['work', 'job search', 'career', 'project', 'projects', 'meeting', 'meetings'],
  },
  {
    label: 'Personal & health',
    color: '#f472b6',
    names: ['personal', 'family', 'friends', 'health', 'medical', 'appointments'],
  },
  { label: 'Reading & general', color: '#94a3b8', names: [] },
]

const fallback = TAG_COLOR_SUGGESTIONS.at(-1)!
/**
 * Keys are normalized, so "Follow up", "follow up" and "FOLLOW-UP" all become "followup". If two
 * groups shared a key, the later group would win.
 */
const groupByName = new Map(
  TAG_COLOR_SUGGESTIONS.flatMap((group) => [group.label, ...group.names].map((name) => [normalizeName(name), group])),
)

export function suggestTagColor(name: string): TagColor {
  return groupByName.get(normalizeName(name)) ?? fallback
}

function normalizeName(name: string): string {
  // NFKC turns full-width letters into plain ones before the rest is stripped. A name without
  // Latin letters or digits becomes empty and gets the fallback.
  return name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^a-z\d]/g, '')
}

/** The tag's color, and black or white for text on it, whichever is readable. */
export function tagColorStyle(color: string): { '--tag-color': string; '--tag-ink': string } {
  // Expects "#rrggbb": the pairs at 1, 3 and 5 are red, green and blue, scaled to 0 to 1 and then
  // converted from sRGB to linear light.
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((start) => {
    const channel = Number.parseInt(color.slice(start, start + 2), 16) / 255
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  })
  const luminance = 0.2126 * red + 0.7152 * green + 0.0722 * blue
  // At a luminance of about 0.179, black and white text have the same contrast. Yellow (0.93) gets
  // black, blue (0.07) white.
  return { '--tag-color': color, '--tag-ink': luminance > 0.179 ? '#000' : '#fff' }
}
