/*
 * Edits the tags of a contact. Typed text stays in local state until it is added by Enter, by the
 * button or by leaving the section; all three go through `add`, which writes a new list to the
 * form. Existing tags are buttons that remove themselves.
 */
import { type FocusEvent, type KeyboardEvent, useRef, useState } from 'react'
import { isComposing } from '../../lib/is-composing.ts'
import { Field } from '../../ui/Field.tsx'
import { Icon } from '../../ui/Icon.tsx'
import type { SectionProps } from './section-props.ts'

const MAX_CATEGORIES = 100

export function Categories({ form: { values, change } }: SectionProps) {
  const { categories } = values
  const [input, setInput] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const name = input.trim()
  // Names are compared exactly after trimming, so "Work" and "work" can both be added. Duplicates
  // must be kept out because the name is also the React key and the value by which a tag is
  // removed.
  const canAdd = name !== '' && !categories.includes(name) && categories.length < MAX_CATEGORIES
  const add = () => {
    // The disabled button doesn't cover Enter and blur, so the check is repeated here. Rejected
    // text stays in the field.
    if (!canAdd) return
    change({ categories: [...categories, name] })
    setInput('')
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter can also confirm a word in an input method, which must not add the tag yet.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    // Otherwise, Enter would save the contact.
    event.preventDefault()
    add()
  }
  // React lets blur events bubble, so this also runs when focus moves within the section. If focus
  // goes nowhere, `relatedTarget` is null, `contains` returns false and the tag is added.
  const onBlur = ({ currentTarget, relatedTarget }: FocusEvent) => {
    // Users may save the contact without clicking "Add tag" first.
    if (!currentTarget.contains(relatedTarget)) add()
  }
  return (
    <section className="card" aria-label="Tags" onBlur={onBlur}>
      <h3>
        <Icon name="tags" />
        Tags
      </h3>
      {categories.length > 0 && (
        <div className="button-row">
          {categories.map((category) => (
            <button
              key={category}
              type="button"
              aria-label={`Remove category ${category}`}
              onClick={() => change({ categories: categories.filter((other) => other !== category) })}
            >
              {category}
              <Icon name="x" />
            </button>
          ))}
        </div>
      )}
      <div className="editable-row">
        <Field label="New tag">
          <input
            ref={field}
            type="text"
            aria-label="New contact category"
            maxLength={200}
            value={input}
            onChange={(event) => setInput(event.target.value)}
            onKeyDown={onKeyDown}
          />
        </Field>
        <button
          type="button"
          disabled={!canAdd}
          // Safari doesn't focus a clicked button. The field would lose the focus, and add the tag before the click.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            add()
            // The button is disabled now, and would lose the focus.
            field.current?.focus()
          }}
        >
          Add tag
        </button>
      </div>
    </section>
  )
}
