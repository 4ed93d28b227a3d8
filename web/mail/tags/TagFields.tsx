import type { RefObject } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { TagColorPicker } from './TagColorPicker.tsx'
import { suggestTagColor } from './tag-colors.ts'
import { flattenTagTree, type TagRow, tagDescendants } from './tag-list.ts'

/** The values of the form at the end of the dialog. */
export interface TagForm {
  name: string
  /** Undefined until the user picks one. Until then the name suggests it. */
  color?: string
  parent: string
  /**
   * The tag being edited, and the revision of the list when editing started. Undefined when creating a tag. Without a
   * revision, the current list is used.
   */
  editing?: { keyword: string; revision?: string }
}

export const EMPTY_FORM: TagForm = { name: '', parent: '' }

interface TagFieldsProps {
  nameField: RefObject<HTMLInputElement | null>
  form: TagForm
  tags: TagDefinition[]
  locked: boolean
  submitText: string
  onChange(form: TagForm): void
  onSubmit(): void
}

/** The form for a new tag, or for the appearance of an existing one. */
export function TagFields({ nameField, form, tags, locked, submitText, onChange, onSubmit }: TagFieldsProps) {
  const { name, parent, editing } = form
  const descendants = editing ? tagDescendants(tags, editing.keyword) : new Set<string>()
  const parents = flattenTagTree(tags).filter(({ tag }) => !descendants.has(tag.keyword))
  return (
    <Form className="tag-form" onSubmit={onSubmit}>
      <h3>{editing ? 'Tag appearance' : 'New tag'}</h3>
      <Field label="Tag name">
        <input
          ref={nameField}
          type="text"
          maxLength={80}
          placeholder="For example, Follow up"
          value={name}
          disabled={locked}
          onChange={(event) => onChange({ ...form, name: event.target.value })}
        />
      </Field>
      <Field label="Parent tag">
        <select
          value={parent}
          disabled={locked}
          onChange={(event) => onChange({ ...form, parent: event.target.value })}
        >
          <option value="">None (top level)</option>
          {parents.map(({ tag, depth }: TagRow) => (
            <option key={tag.keyword} value={tag.keyword}>
              {'\u3000'.repeat(depth)}
              {tag.name}
            </option>
          ))}
        </select>
      </Field>
      <TagColorPicker
        name={name}
        color={form.color ?? suggestTagColor(name).color}
        disabled={locked}
        onChange={(color) => onChange({ ...form, color })}
      />
      <div className="button-row">
        {editing && (
          <button type="button" onClick={() => onChange(EMPTY_FORM)}>
            Cancel edit
          </button>
        )}
        <button type="submit" className="primary" disabled={locked || !name.trim()}>
          {submitText}
        </button>
      </div>
    </Form>
  )
}
