/*
 * Filters templates by search words, category and view, then sorts the matches for display.
 */
import { toSearchForm, toSearchWords } from '../../../shared/lib/search-form.ts'
import type { MailTemplate } from '../../../shared/mail/templates.ts'

export type TemplateView = 'all' | 'favorites' | 'recent'

/** Returns the matching templates in display order. */
export function filterTemplates(
  templates: readonly MailTemplate[],
  search: string,
  category: string,
  view: TemplateView,
): MailTemplate[] {
  const words = toSearchWords(search)
  const matches = templates.filter((template) => {
    // Joining the fields lets each search word match in a different one, such as one in the title
    // and another in the body.
    const text = toSearchForm([template.title, template.category, template.subject, template.body].join(' '))
    return (
      (!category || template.category === category) &&
      (view !== 'favorites' || template.favorite) &&
      (view !== 'recent' || template.lastUsedAt > 0) &&
      words.every((word) => text.includes(word))
    )
  })
  // Sorts the new array from filter, so the caller's order is kept. Equal dates or favorite states
  // fall back to the title.
  return matches.sort((a, b) => {
    const first = view === 'recent' ? b.lastUsedAt - a.lastUsedAt : Number(b.favorite) - Number(a.favorite)
    return first || a.title.localeCompare(b.title)
  })
}
