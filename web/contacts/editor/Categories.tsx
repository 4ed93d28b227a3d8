import { type KeyboardEvent, useState } from 'react'
import { isComposing } from '../../lib/is-composing.ts'
import { Field } from '../../ui/Field.tsx'
import { Icon } from '../../ui/Icon.tsx'
import type { SectionProps } from './section-props.ts'

const MAX_CATEGORIES = 100

export function Categories({ form: { values, change } }: SectionProps) {
  const { categories } = values
  const [input, setInput] = useState('')
  const name = input.trim()
  const canAdd = name !== '' && !categories.includes(name) && categories.length < MAX_CATEGORIES
  const add = () => {
    if (!canAdd) return
    change({ categories: [...categories, name] })
    setInput('')
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    // Otherwise, Enter would save the contact.
    event.preventDefault()
    add()
  }
  return (
    <section className="card" aria-label="Tags">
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
            type="text"
            aria-label="New contact category"
            maxLength={200}
            value={input}
            onChange={(event) => setInput(event.target.value)}
            onKeyDown={onKeyDown}
            // Users may save the contact without clicking "Add tag" first.
            onBlur={add}
          />
        </Field>
        <button type="button" disabled={!canAdd} onClick={add}>
          Add tag
        </button>
      </div>
    </section>
  )
}
