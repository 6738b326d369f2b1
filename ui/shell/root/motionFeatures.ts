// All that moves things, as a piece that loads after the first picture. Components draw with `m`, which gets it from the
// root's `LazyMotion`; `motion` would bring it along into every start.
export { domMax } from "framer-motion"
