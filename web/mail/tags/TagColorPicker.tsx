/*
 * Offers a tag color in three ways: a palette of suggestions, a free color input and a button for
 * the color that the name suggests. It keeps no state: each choice goes to the parent, which
 * passes the new color back in.
 */
import { Icon } from '../../ui/Icon.tsx'
import { suggestTagColor, TAG_COLOR_SUGGESTIONS, tagColorStyle } from './tag-colors.ts'
import './tag-color-picker.css'

interface TagColorPickerProps {
  /** The tag's name, which may suggest a color. */
  name: string
  color: string
  disabled?: boolean
  onChange(color: string): void
}

export function TagColorPicker({ name, color, disabled, onChange }: TagColorPickerProps) {
  // Colors are compared as strings, so "#AABBCC" has to become "#aabbcc" to match a palette entry
  // written in lower case.
  const current = color.toLowerCase()
  // Recomputed from the name on each render. Its button appears only if the name is not blank and
  // the suggestion differs from the current color.
  const suggested = suggestTagColor(name)
  return (
    <fieldset className="tag-colors" disabled={disabled}>
      <legend>Color</legend>
      <div className="tag-palette">
        {TAG_COLOR_SUGGESTIONS.map((group) => (
          <button
            key={group.color}
            type="button"
            aria-pressed={group.color === current}
            style={tagColorStyle(group.color) as object}
            onClick={() => onChange(group.color)}
          >
            <span className="tag-swatch">{group.color === current && <Icon name="check" />}</span>
            {group.label}
          </button>
        ))}
      </div>
      <label className="tag-custom-color">
        Custom color
        <input
          type="color"
          aria-label="Custom tag color"
          value={current}
          onChange={(event) => onChange(event.target.value)}
        />
      </label>
      {name.trim() && suggested.color !== current && (
        <button type="button" className="quiet" onClick={() => onChange(suggested.color)}>
          Use suggested color · {suggested.label}
        </button>
      )}
    </fieldset>
  )
}
