import { countOf } from "../../../common/countOf.ts"
import { namesApart } from "../../../common/findNamed.ts"
import { asText, type JsonRecord } from "../../../common/json.ts"
import { type GroupColor, groupColorNames } from "../../../common/records/workspace.ts"
import { choice, text, toolSchema } from "../../../common/tools/schema.ts"
import { namedProjects } from "../../state/namedProjects.ts"
import { useAppStore } from "../../state/store.ts"
import {
  type AssistantTool,
  type AssistantToolContext,
  oneOf,
  quoted,
  requireConsent,
  textIn,
} from "./assistantTool.ts"
import { findGroup, type GroupPlace, resolveProjectRef } from "./references.ts"

const ACTIONS = ["create", "rename", "delete", "recolor"] as const

export const manageGroups: AssistantTool = {
  schema: toolSchema(
    "manage_groups",
    "Create, rename, delete or recolour a group - the coloured sub-folder a project's chats can be filed under. Deleting a group NEVER deletes conversations: its chats move back to the project's top level. To put chats into a group, follow up with move_chats.",
    {
      "action*": choice(ACTIONS, "What to do."),
      project: text(
        'Project id or name. Required for "create"; for the others it is inferred from the group when omitted.',
      ),
      group: text('Group id or name. Required for everything except "create".'),
      name: text('The name, for "create" and "rename".'),
      color: choice(groupColorNames, 'The group colour, for "recolor" (and optionally "create").'),
    },
  ),
  run(args, context) {
    const given = asText(args.action)
    const action = oneOf(ACTIONS, given, `Unknown action "${given}". Use create/rename/delete/recolor.`)
    const request = { name: textIn(args, "name"), color: readColor(textIn(args, "color").toLowerCase()) }
    const projectName = textIn(args, "project")
    if (action === "create") return createGroup(projectName, request, context)
    const state = useAppStore.getState()
    const place = findGroup(state, asText(args.group), projectName, state.activeProjectId)
    if (!place) {
      const where = projectName ? " in that project" : ""
      throw new Error(`No group matches "${asText(args.group)}"${where}. Call workspace_map for the groups.`)
    }
    return actions[action](place, request, context)
  },
}

function readColor(given: string): GroupColor | undefined {
  if (!given) return undefined
  return oneOf(groupColorNames, given, `Unknown colour "${given}". Use one of ${groupColorNames.join(", ")}.`)
}

interface Request {
  readonly name: string
  readonly color: GroupColor | undefined
}

async function createGroup(
  projectName: string,
  { name, color }: Request,
  context: AssistantToolContext,
): Promise<JsonRecord> {
  if (!name) throw new Error("`name` is required to create a group.")
  const state = useAppStore.getState()
  const project = projectName
    ? resolveProjectRef(state, projectName)
    : state.projects.find(({ id }) => id === state.activeProjectId)
  if (!project) throw new Error(`No project matches "${projectName}". Call workspace_map for ids.`)
  if (project.groups.some((known) => known.name.toLowerCase() === name.toLowerCase())) {
    throw new Error(`"${project.name}" already has a group called "${name}".`)
  }
  await requireConsent(context, "write", {
    title: "New group",
    text: `Create the group ${quoted([name])} in ${quoted([project.name])}.`,
    confirmLabel: "Create group",
  })
  const { createGroup: create, setGroupColor, logEvent } = useAppStore.getState()
  const id = create(project.id, name)
  if (color) setGroupColor(project.id, id, color)
  logEvent("group_created", `Created the group "${name}" in "${project.name}"`)
  context.pushCard({ type: "map" })
  const note = "It starts empty - put chats in it with move_chats."
  return { action: "create", id, name, project: project.name, project_id: project.id, note }
}

type Action = (place: GroupPlace, request: Request, context: AssistantToolContext) => JsonRecord | Promise<JsonRecord>

const actions: Readonly<Record<Exclude<(typeof ACTIONS)[number], "create">, Action>> = {
  async rename({ project, group }, { name: to }, context) {
    if (!to) throw new Error("`name` is required to rename a group.")
    await requireConsent(context, "write", {
      title: "Rename group",
      text: `Rename the group ${quoted([group.name])} to ${quoted([to])}.`,
      confirmLabel: "Rename",
    })
    useAppStore.getState().renameGroup(project.id, group.id, to)
    context.pushCard({ type: "map" })
    return { action: "rename", id: group.id, from: group.name, to, project: project.name }
  },

  recolor({ project, group }, { color }) {
    if (!color) throw new Error("`color` is required to recolour a group.")
    useAppStore.getState().setGroupColor(project.id, group.id, color)
    return { action: "recolor", id: group.id, name: group.name, color }
  },

  async delete({ project, group }, _request, context) {
    const count = group.chatIds.length
    const kept = `Its ${countOf(count, "chat")} are KEPT - they move to the top level of the project.`
    const question = {
      title: "Delete group",
      text: `Delete the group ${quoted([group.name])} from ${namesApart(namedProjects(useAppStore.getState()), [project])}. ${kept}`,
      confirmLabel: "Delete group",
      danger: true,
    }
    await requireConsent(context, "destructive", question)
    useAppStore.getState().deleteGroup(project.id, group.id)
    context.pushCard({ type: "map" })
    return { action: "delete", id: group.id, name: group.name, chats_kept: count }
  },
}
