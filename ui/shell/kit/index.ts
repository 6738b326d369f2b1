/**
 * The controls that every screen is built from, and the class names that go with them (kit.css). They hold their own
 * passing state alone and know nothing of the workspace; only `useChatsShallow` reads the store.
 */
export { AnchoredPopover, type AnchoredPopoverProps } from "./AnchoredPopover.tsx"
export { Button, type ButtonProps } from "./Button.tsx"
export { ConfirmDialog, type ConfirmDialogProps } from "./ConfirmDialog.tsx"
export { cx } from "./cx.ts"
export { useEscape } from "./escape.ts"
export { FloatingPanel, type PanelPlace } from "./FloatingPanel.tsx"
export { IconButton, type IconButtonProps } from "./IconButton.tsx"
export { KeyChip, SectionLabel } from "./labels.tsx"
export { MenuItem, type MenuItemProps } from "./MenuItem.tsx"
export { Modal, type ModalProps } from "./Modal.tsx"
export { PANEL_EASE } from "./motion.ts"
export { NamedIcon } from "./NamedIcon.tsx"
export { SegmentedControl, type SegmentedControlProps, type SegmentOption } from "./SegmentedControl.tsx"
export { SelectField, type SelectFieldProps, type SelectOption } from "./SelectField.tsx"
export { EmptyState, FailedState, LoadingState, Spinner } from "./states.tsx"
export { TitledBlock } from "./TitledBlock.tsx"
export { Toggle, type ToggleProps } from "./Toggle.tsx"
export { useChatsShallow } from "./useChatsShallow.ts"
