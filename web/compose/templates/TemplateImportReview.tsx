/*
 * Lists the templates parsed from an import file, each with a checkbox, a status and a preview
 * that can be opened. It keeps no state: the selection arrives as a set of row ids, and a toggle
 * sends a complete new set to onChoose.
 */
import { CheckField } from '../../ui/Field.tsx'
import { TemplatePreview } from './TemplatePreview.tsx'
import type { TemplateImportRow } from './template-file.ts'

interface TemplateImportReviewProps {
  name: string
  rows: readonly TemplateImportRow[]
  selectedIds: ReadonlySet<string>
  /**
   * Locks the whole selection. Rows marked as duplicates stay disabled even without it.
   */
  readOnly: boolean
  onChoose(selectedIds: ReadonlySet<string>): void
}

export function TemplateImportReview({ name, rows, selectedIds, readOnly, onChoose }: TemplateImportReviewProps) {
  // Adds the id if it is absent and removes it if present: from {a, b}, toggling b gives {a} and
  // toggling c gives {a, b, c}. The result is a new set, so the one in the props is not changed.
  const toggle = (id: string) => onChoose(selectedIds.symmetricDifference(new Set([id])))
  return (
    <section className="template-review" aria-label="Review template import">
      <h3>{name}</h3>
      <p className="note">
        Choose templates to add. Existing templates are kept; matching content is skipped. Review each message before
        importing.
      </p>
      {rows.length === 0 && <p className="note">This file contains no templates.</p>}
      <ul className="template-list">
        {rows.map((row, index) => (
          <li key={row.id} className="template-import">
            <CheckField
              label={<strong>{row.template.title}</strong>}
              aria-label={`Import template ${index + 1}: ${row.template.title}`}
              disabled={readOnly || row.duplicate}
              checked={selectedIds.has(row.id)}
              onChange={() => toggle(row.id)}
            />
            <small>{statusText(row)}</small>
            <details>
              <summary>Preview content</summary>
              <TemplatePreview template={row.template} />
            </details>
            {row.normalized && (
              <small>
                Unsupported formatting and embedded content were omitted. The preview shows what will be imported.
              </small>
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}

/**
 * A duplicate is reported as such before its title is considered. A new favorite without a
 * category reads "Uncategorized · New template · Favorite".
 */
function statusText({ template, duplicate, sameTitle }: TemplateImportRow): string {
  const state = duplicate
    ? 'Already present or repeated in this file'
    : sameTitle
      ? 'Same title, different content; adds a separate template'
      : 'New template'
  return [template.category || 'Uncategorized', state, ...(template.favorite ? ['Favorite'] : [])].join(' · ')
}
