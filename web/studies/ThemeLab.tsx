/*
 * Previews the mail workspace in experimental styles, which can be stepped through or picked from
 * a list. The selected id is kept in the state and in the address, and `applyStyle` turns its
 * style into data attributes, classes and custom properties on the body. Each change first undoes
 * the previous style through the function that `applyStyle` returned, so nothing of it is left
 * when the next one is applied.
 */
import { useLayoutEffect, useState } from 'react'
import { urlParameter } from '../lib/page-url.ts'
import { WorkspaceShell } from '../shell/WorkspaceShell.tsx'
import { CheckField } from '../ui/Field.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { createReviewSource } from './review-source.ts'
import {
  adjacentStyleId,
  initialStyleId,
  ORIGINAL_STYLE_ID,
  THEME_LAB_BASE_PALETTE,
  THEME_LAB_STYLES,
  type ThemeLabStyle,
} from './theme-lab-styles.ts'
import { setUrlParameter } from './url-parameter.ts'
import './review-bar.css'
import './theme-lab.css'

/** Previews the page with experimental colors and shapes. */
export default function ThemeLab() {
  const [id, setId] = useState(() => initialStyleId(urlParameter('theme-lab')))
  // Stays set while the original theme is shown, although its checkbox is disabled then, and takes
  // effect again with the next style.
  const [hasSameColors, setSameColors] = useState(false)
  const [source] = useState(createReviewSource)
  // Undefined if no style has this id, which the rest of the code treats as the original theme.
  const style = THEME_LAB_STYLES.find((one) => one.id === id)
  useLayoutEffect(() => {
    setUrlParameter('theme-lab', id)
    return applyStyle(document.body, style, hasSameColors)
  }, [id, style, hasSameColors])
  // The list delivers its value as text, so it is converted to a number before it becomes the id.
  // Otherwise the strict comparison above would find no style.
  return (
    <div className="review">
      <header className="review-bar">
        <div className="review-title">
          <strong>Tavro / Style studies</strong>
          <small>Shape / surface / depth / motion</small>
        </div>
        <IconButton
          name="arrow-left"
          action="previous-theme"
          label="Previous theme"
          onClick={() => setId(adjacentStyleId(id, -1))}
        />
        <select aria-label="Preview style" value={id} onChange={({ target }) => setId(Number(target.value))}>
          <option value={ORIGINAL_STYLE_ID}>Original · Glass + Depth</option>
          {THEME_LAB_STYLES.map(({ id, name }) => (
            <option key={id} value={id}>
              {String(id).padStart(2, '0')} · {name}
            </option>
          ))}
        </select>
        <IconButton name="chevron-right" label="Next theme" onClick={() => setId(adjacentStyleId(id, 1))} />
        <CheckField
          label="Same colors"
          disabled={!style}
          checked={hasSameColors}
          onChange={({ target }) => setSameColors(target.checked)}
        />
        <p>{style?.note ?? 'Your established blue theme'}</p>
        <a href="./">Return to mailbox</a>
      </header>
      <div className="review-page">
        <WorkspaceShell source={source} />
      </div>
    </div>
  )
}

/** Applies a style to the page. Returns a function that removes it. */
function applyStyle(body: HTMLElement, style: ThemeLabStyle | undefined, sameColors: boolean): () => void {
  body.dataset.themeLab = style ? String(style.id) : 'original'
  if (style) body.dataset.styleStudy = style.style
  // With the same colors for all styles, the light variant is off and the list and the reader are
  // always dark, so that only shapes and surfaces differ. Without a style, every value is false or
  // undefined.
  const classes = {
    'lab-palette': style !== undefined,
    'lab-light': style?.light && !sameColors,
    'lab-dark-list': style && (sameColors || style.darkList),
    'lab-dark-reader': style && (sameColors || style.darkReader),
  }
  // The values can be undefined, and `toggle` without a definite second argument would flip the
  // class instead of removing it.
  for (const [name, isSet] of Object.entries(classes)) body.classList.toggle(name, isSet === true)
  const colors = style ? Object.entries(sameColors ? THEME_LAB_BASE_PALETTE : style.colors) : []
  for (const [name, color] of colors) body.style.setProperty(toCustomProperty(name), color)
  // Uses the classes and colors of this very call, so it also removes properties that the next
  // palette does not contain.
  return () => {
    delete body.dataset.themeLab
    delete body.dataset.styleStudy
    body.classList.remove(...Object.keys(classes))
    for (const [name] of colors) body.style.removeProperty(toCustomProperty(name))
  }
}

/**
 * Puts a hyphen before each capital and makes it lower case, so `panelBorder` becomes
 * `--lab-panel-border`. Setting and removing a color both use this function and therefore agree on
 * the name.
 */
function toCustomProperty(name: string): string {
  return `--lab-${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`
}
