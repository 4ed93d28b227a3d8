import { type KeyboardEvent, useState } from 'react'
import { isComposing } from '../../lib/is-composing.ts'
import { Field } from '../../ui/Field.tsx'
import { Icon } from '../../ui/Icon.tsx'
import type { SectionProps } from './section-props.ts'

const MOST_CATEGORIES = 100

export function Categories({ form: { values, change } }: SectionProps) {
  const { categories } = values
  const [typed, setTyped] = useState('')
  const name = typed.trim()
  const addable = name !== '' && !categories.includes(name) && categories.length < MOST_CATEGORIES
  const add = () => {
    if (!addable) return
    change({ categories: [...categories, name] })
    setTyped('')
  }
  const keyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    // It adds the tag and does not save the contact.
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
              onClick={() => change({ categories: categories.filter((one) => one !== category) })}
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
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={keyDown}
            // Whoever saves at once means it, too.
            onBlur={add}
          />
        </Field>
        <button type="button" disabled={!addable} onClick={add}>
          Add tag
        </button>
      </div>
    </section>
  )
}
