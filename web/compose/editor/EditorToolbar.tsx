/*
 * Renders the main row of formatting controls for a message. `toolbarState` reduces the editor's
 * state to a few values that decide which buttons look pressed or disabled, and most clicks go
 * back to the editor as tiptap command chains through the shared `run` helper. Links, images, the
 * additional panel and the switch to plain text are left to callbacks of the parent.
 * `useArrowKeys` keeps track of which control can be reached with Tab, and has to correct this
 * after every render because controls come, go and become disabled.
 */
import { type ChainedCommands, type Editor, isActive } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import {
  Bold,
  Image,
  Italic,
  Link,
  List,
  ListOrdered,
  type LucideIcon,
  Redo2,
  RemoveFormatting,
  SlidersHorizontal,
  Strikethrough,
  TextQuote,
  Underline,
  Undo2,
} from 'lucide-react'
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import type { MessageEditor } from './message-editor.ts'
import { endAtLine, stateOfLines } from './split-lines.ts'
import { ToolButton } from './ToolButton.tsx'
import { useFormatMenu } from './use-format-menu.ts'

interface EditorToolbarProps {
  editor: MessageEditor
  disabled: boolean
  /** Whether the additional formatting panel is open. */
  more: boolean
  /**
   * The id of the panel that the "More formatting" button opens, for `aria-controls`.
   */
  moreId: string
  imageBusy?: boolean
  onMore(): void
  onLink(): void
  /**
   * Without this callback or `onPlain`, the matching button isn't rendered at all.
   */
  onInsertImage?(): void
  onPlain?(): void
}

/**
 * The name is the React key and also what `isActive` looks up, so it must be exactly the name of
 * the mark or node in the editor's schema. Otherwise the button would work but never look pressed.
 */
type Toggle = [name: string, label: string, icon: LucideIcon, run: (chain: ChainedCommands) => ChainedCommands]

const MARKS: Toggle[] = [
  ['bold', 'Bold', Bold, (chain) => chain.toggleBold()],
  ['italic', 'Italic', Italic, (chain) => chain.toggleItalic()],
  ['underline', 'Underline', Underline, (chain) => chain.toggleUnderline()],
  ['strike', 'Strikethrough', Strikethrough, (chain) => chain.toggleStrike()],
]
const BLOCKS: Toggle[] = [
  ['bulletList', 'Bulleted list', List, (chain) => chain.toggleBulletList()],
  ['orderedList', 'Numbered list', ListOrdered, (chain) => chain.toggleOrderedList()],
  ['blockquote', 'Quote', TextQuote, (chain) => chain.toggleBlockquote()],
]

export function EditorToolbar(props: EditorToolbarProps) {
  const { editor, disabled, more, moreId, imageBusy = false, onMore, onLink, onInsertImage, onPlain } = props
  const { framework } = editor
  // The selected values are compared by content, so the new array that `toolbarState` creates each
  // time doesn't cause a render by itself.
  const state = useEditorState({ editor: framework, selector: toolbarState })
  const keys = useArrowKeys()
  const run = (command: (chain: ChainedCommands) => ChainedCommands) => {
    // This must come before the chain is created, because a chain starts from the editor state of
    // that moment and would miss a later change.
    editor.finishComposition()
    // The focus returns to the text first, so that the user can go on typing after a click or
    // after pressing Enter on a button.
    command(framework.chain().focus()).run()
  }

  // Unlike `run`, this chain doesn't focus the text. The menu has to keep the focus, so that the
  // arrow keys can go on to the next style. The value arrives as a string: "2" becomes a heading
  // of level 2, while "0" becomes 0, which is falsy and selects the paragraph.
  const styleMenu = useFormatMenu(editor, (value) => {
    const level = Number(value) as 0 | 2 | 3
    const chain = framework.chain()
    const styled = level ? chain.setHeading({ level }) : chain.setParagraph()
    styled.run()
  })

  const toggles = (group: Toggle[]) =>
    group.map(([name, label, icon, command]) => (
      <ToolButton
        key={name}
        icon={icon}
        label={label}
        aria-pressed={state.active.includes(name)}
        disabled={disabled}
        onClick={() => run(command)}
      />
    ))

  return (
    <div {...keys} className="rich-text-toolbar" role="group" aria-label="Message formatting">
      <select {...styleMenu} aria-label="Paragraph style" value={state.level} disabled={disabled}>
        <option value={0}>Paragraph</option>
        <option value={2}>Heading</option>
        <option value={3}>Subheading</option>
      </select>
      <span>{toggles(MARKS)}</span>
      <span>{toggles(BLOCKS)}</span>
      <span>
        <ToolButton
          icon={Link}
          label="Edit link"
          aria-pressed={state.active.includes('link')}
          disabled={disabled}
          onClick={onLink}
        />
        {onInsertImage && (
          <ToolButton
            icon={Image}
            label="Insert image"
            disabled={disabled || imageBusy}
            onClick={() => {
              // The position is recorded before the parent takes over, since whatever the parent
              // opens can move the focus or the selection.
              editor.captureImagePosition()
              onInsertImage()
            }}
          />
        )}
      </span>
      <span>
        <ToolButton
          icon={Undo2}
          label="Undo formatting or typing"
          title="Undo"
          disabled={disabled || !state.canUndo}
          onClick={() => run((chain) => chain.undo())}
        />
        <ToolButton
          icon={Redo2}
          label="Redo formatting or typing"
          title="Redo"
          disabled={disabled || !state.canRedo}
          onClick={() => run((chain) => chain.redo())}
        />
      </span>
      <span>
        <ToolButton
          icon={RemoveFormatting}
          label="Clear selected formatting"
          title="Clear formatting"
          disabled={disabled}
          onClick={() => run((chain) => chain.command(endAtLine).unsetAllMarks().unsetTextAlign().clearNodes())}
        />
        <ToolButton
          icon={SlidersHorizontal}
          label="More formatting"
          aria-expanded={more}
          aria-controls={moreId}
          disabled={disabled}
          onClick={onMore}
        />
      </span>
      {onPlain && (
        <button type="button" className="quiet" disabled={disabled} onClick={onPlain}>
          Plain text
        </button>
      )}
    </div>
  )
}

/**
 * Marks, blocks and the heading level are looked up in the result of `stateOfLines`, not in the
 * editor's own state, so the buttons agree on which lines count as selected. A block that is no
 * heading of level 2 or 3 gives level 0, which the menu shows as "Paragraph". `can()` only tries
 * undo and redo, without changing the text.
 */
function toolbarState({ editor }: { editor: Editor }) {
  const names = [...MARKS, ...BLOCKS].map(([name]) => name)
  const lines = stateOfLines(editor)
  return {
    active: [...names, 'link'].filter((name) => isActive(lines, name)),
    level: [2, 3].find((level) => isActive(lines, 'heading', { level })) ?? 0,
    canUndo: editor.can().undo(),
    canRedo: editor.can().redo(),
  }
}

/**
 * The toolbar is a single tab stop, so that the text can be reached quickly. The arrow keys move between its controls.
 */
function useArrowKeys() {
  const ref = useRef<HTMLDivElement>(null)
  // Kept in a ref because it is applied directly to the elements, and a change needs no render.
  const tabStop = useRef<HTMLElement>(undefined)
  // Queried anew on each use, in document order, because buttons can be disabled or missing after
  // a render. Disabled controls are left out as they can't take the focus.
  const controls = () => Array.from(ref.current!.querySelectorAll<HTMLElement>('select:enabled, button:enabled'))
  // Gives exactly one enabled control the `tabIndex` 0 and the others -1. If the preferred control
  // is gone or disabled, the first enabled one takes its place. With no enabled control, there is
  // no tab stop.
  const setTabStop = (preferred?: HTMLElement) => {
    const all = controls()
    tabStop.current = all.find((control) => control === preferred) ?? all[0]
    for (const control of all) control.tabIndex = control === tabStop.current ? 0 : -1
  }

  // Without a dependency list, this runs after every render. For example, undoing the last change
  // disables the undo button, and if that was the tab stop, the toolbar could no longer be reached
  // with Tab.
  useLayoutEffect(() => setTabStop(tabStop.current))

  const onKeyDown = (event: KeyboardEvent) => {
    // Other keys give undefined and keep their usual effect, so the up and down arrows still
    // change the paragraph style.
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!step) return
    event.preventDefault()
    const all = controls()
    // Moves in a circle. With 12 controls, the left arrow on the first gives (0 - 1 + 12) % 12 =
    // 11, the last one, and the right arrow on the last gives (11 + 1 + 12) % 12 = 0. The length
    // is added because the remainder of a negative number is negative in JavaScript.
    setTabStop(all[(all.indexOf(event.target as HTMLElement) + step + all.length) % all.length])
    tabStop.current?.focus()
  }
  return { ref, onKeyDown }
}
