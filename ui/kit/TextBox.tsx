import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef } from "react"
import { forgetSteps } from "./forgetSteps.ts"
import { movedPlace } from "./movedPlace.ts"

type TextBoxProps = ComponentProps<"textarea"> & { value: string }

/**
 * A text of several lines. Undo takes back what was typed in one go, and when the text is changed from elsewhere, as by
 * another window, the caret stays at its words.
 */
export function TextBox({ value, ref, ...rest }: TextBoxProps) {
  const box = useRef<HTMLTextAreaElement>(null)
  useImperativeHandle(ref, () => box.current!)

  // Not through `value`: React would write each letter into the element anew, and undo would take them back one by one.
  useLayoutEffect(() => {
    const { current } = box
    if (!current || current.value === value) return
    const { value: before, selectionStart, selectionEnd, selectionDirection, scrollTop } = current
    current.value = value
    forgetSteps(current)
    // A box that was empty is being filled: one writes on at its end.
    if (before === "") return
    const [start, end] = [selectionStart, selectionEnd].map((place) => movedPlace(place, before, value))
    current.setSelectionRange(start!, end!, selectionDirection)
    current.scrollTop = scrollTop
  }, [value])

  return <textarea ref={box} {...rest} />
}
