/*
 * Shows the template library with its filters and the actions that start from it: create, edit,
 * reload, export and import. Items, filter and busy state come from the shared model, and the
 * controls report back to it, so this component keeps no state. Matches and the category menu are
 * worked out again on each render. What choosing a template means is left to the caller.
 */
import type { MailTemplate, TemplateContent } from '../../../shared/mail/templates.ts'
import { Field } from '../../ui/Field.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { filterTemplates, type TemplateView } from './template-list.ts'
import type { TemplatesModel } from './use-templates.ts'

interface TemplateListProps {
  model: TemplatesModel
  /** The message in the composer, which can be saved as a template. */
  message?: Pick<TemplateContent, 'subject' | 'body' | 'html'>
  /**
   * The dialog starts filling in the template when there is a message to insert into, and opens
   * the editor otherwise.
   */
  onChoose(template: MailTemplate): void
}

export function TemplateList({ model, message, onChoose }: TemplateListProps) {
  // The filter is held by the model because this component is unmounted while the dialog shows
  // another step. Each control spreads the current filter into a new object, so changing one part
  // keeps the other two.
  const { items, busy, filter, setFilter } = model
  const { search, category, view } = filter
  const matches = filterTemplates(items, search, category, view)
  // Taken from all items and not from the matches, so a search doesn't remove choices from the
  // menu.
  const categories = categoriesOf(items)
  // While busy, a loading line replaces the list and the empty note is held back, so a library
  // that is still loading isn't described as empty. That note also tells an empty library from
  // filters without a match. Calling edit without an argument starts a new template, and its arrow
  // function keeps the click event from being passed as one. The file button uses just the first
  // file and ignores an empty choice.
  return (
    <>
      <div className="template-filters">
        <Field label="Search templates">
          <input
            type="search"
            data-autofocus
            value={search}
            onChange={(event) => setFilter({ ...filter, search: event.target.value })}
          />
        </Field>
        <Field label="Show">
          <select value={view} onChange={(event) => setFilter({ ...filter, view: event.target.value as TemplateView })}>
            <option value="all">All templates</option>
            <option value="favorites">Favorites</option>
            <option value="recent">Recently used</option>
          </select>
        </Field>
        <Field label="Category">
          <select
            value={categories.includes(category) ? category : ''}
            onChange={(event) => setFilter({ ...filter, category: event.target.value })}
          >
            <option value="">All categories</option>
            {categories.map((name) => (
              <option key={name}>{name}</option>
            ))}
          </select>
        </Field>
      </div>
      {busy ? (
        <StatusLine busy>Loading templates...</StatusLine>
      ) : (
        <ul className="template-list">
          {matches.map((template) => (
            <li key={template.id}>
              <button type="button" className="template-choice" onClick={() => onChoose(template)}>
                <strong dir="auto">
                  {template.favorite && '★ '}
                  {template.title}
                </strong>
                <small>{template.category || 'Uncategorized'}</small>
                <span dir="auto">{template.subject || template.body.slice(0, 100)}</span>
              </button>
              <button
                type="button"
                className="quiet"
                aria-label={`Edit ${template.title}`}
                onClick={() => model.edit(template)}
              >
                Edit
              </button>
            </li>
          ))}
        </ul>
      )}
      {!busy && matches.length === 0 && (
        <p className="note">
          {items.length ? 'No templates match these filters.' : 'Save a reusable message to start your library.'}
        </p>
      )}
      <div className="button-row">
        <button type="button" disabled={busy} onClick={() => model.edit()}>
          New template
        </button>
        {message && (
          <button type="button" disabled={busy} onClick={() => model.saveMessage(message)}>
            Save this message as a template
          </button>
        )}
        <button type="button" disabled={busy} onClick={() => model.load()}>
          Reload templates
        </button>
        <button type="button" disabled={busy || items.length === 0} onClick={model.exportAll}>
          Export all templates
        </button>
        <FileButton
          label="Choose template export"
          accept="application/json,.json"
          disabled={busy}
          onFiles={([file]) => file && model.readFile(file)}
        >
          Import templates
        </FileButton>
      </div>
      <p className="note">
        Exports contain reusable subjects and message text. Import the file into another Tavro installation to copy your
        library.
      </p>
    </>
  )
}

/**
 * Blank categories are dropped, as the menu uses an empty value for "All categories". For example,
 * Work, blank, Home, Work gives Home, Work. The default sort compares code units, so capitals come
 * before lowercase letters.
 */
export function categoriesOf(items: readonly MailTemplate[]): string[] {
  return [...new Set(items.map(({ category }) => category))].filter(Boolean).sort()
}
