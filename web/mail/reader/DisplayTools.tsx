/*
 * Two toggle buttons for how a message is displayed. They hold no state of their own: the parent
 * passes the current value, and a click reports its opposite through onChange. The labels name
 * what a click will do, so they read the other way round from the current state.
 */
import { IconButton } from '../../ui/IconButton.tsx'

export function ColorTool({ original, onChange }: { original: boolean; onChange(original: boolean): void }) {
  return (
    <IconButton
      name="contrast"
      label={original ? 'Dark colors' : 'Original colors'}
      title={
        original
          ? 'Dark colors: show this message in the dark reader colors.'
          : "Original colors: the sender's colors on a light background. Remote content stays blocked."
      }
      aria-pressed={original}
      onClick={() => onChange(!original)}
    />
  )
}

export function FitTool({ fit, onChange }: { fit: boolean; onChange(fit: boolean): void }) {
  return (
    <IconButton
      name="arrow-left-right"
      label={fit ? 'Actual size' : 'Fit to pane'}
      title={
        fit ? 'Actual size: show wide content at its original size.' : 'Fit to pane: fit wide content to the reader.'
      }
      onClick={() => onChange(!fit)}
    />
  )
}
