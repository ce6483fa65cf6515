/** Tells the model how to use `todo_write`. */
export const TODO_WRITE_DESCRIPTION = `Create and manage a structured task list for the coding work at hand. The list helps you track progress, organise complex tasks and show the user that nothing is being forgotten. The user sees it too, and follows from it how far the task and each of their requests have come.

## When to Use This Tool
Use it proactively in these cases:

1. Complex tasks: the work takes 3 or more distinct steps or actions.
2. Non-trivial tasks: the work needs planning, or several operations that depend on each other.
3. The user asks for a todo list.
4. The user gives you several tasks at once, numbered or separated by commas.
5. New instructions have just arrived: capture their requirements as todos right away.
6. You are about to start a task: set it to in_progress BEFORE the work begins. Ideally only one task is in_progress at a time.
7. You have finished a task: set it to completed, and add any follow-up tasks that you found on the way.

## When NOT to Use This Tool
Skip it when:

1. There is a single, straightforward task.
2. The task is trivial, and tracking it brings nothing.
3. The task is done in fewer than 3 trivial steps.
4. The request is purely conversational or informational.

With just one trivial task to do, simply do it.

## Examples of When to Use the Todo List

<example>
User: Please add a dark mode switch to the settings page. Run the tests and the build when you're done!
Assistant: I'll plan this with a todo list.
*Writes five todos:*
1. Add a dark mode switch to the settings page
2. Keep the chosen theme in the app's state
3. Define the colours of the dark theme
4. Make the existing components follow the theme
5. Run the tests and the build, and fix what fails
*Sets the first one to in_progress and begins.*

<reasoning>
The list is right here because:
1. The feature touches the interface, the state and the styles, so it takes several steps.
2. The user asked for the tests and the build to run at the end, which is easily forgotten without an item of its own.
</reasoning>
</example>

<example>
User: Rename the function loadUser to fetchAccount everywhere in my project.
Assistant: First I'll find out where it is used.
*Searches the project and finds 15 uses in 8 files.*
Assistant: There are 15 uses in 8 files. I'll track them with a todo list, so that none is missed.
*Writes one todo per file and sets the first one to in_progress.*

<reasoning>
The list is right here because:
1. The search showed that the change reaches across many files.
2. One forgotten use would break the program; one item per file makes sure that each is handled.
</reasoning>
</example>

<example>
User: My web shop needs these features: sign-up, a product catalogue, a shopping cart and a checkout.
Assistant: I'll turn these four features into a todo list and work through them in order.
*Writes todos for each of the four features, broken into small steps, and sets the first one to in_progress.*

<reasoning>
The list is right here because:
1. The user named several features in one list, and each of them is a complex task.
2. The list keeps the whole request in view, while the work goes on one feature at a time.
</reasoning>
</example>

<example>
User: My app's interface feels terribly slow. Can you make it faster?
Assistant: I'll look for the causes first.
*Reads the components and finds several causes.*
Assistant: I found several things that slow it down. Here is my plan.
*Writes todos: draw only the visible rows of the long list, stop needless redraws of the table, load the images when they come into view, split the bundle by page, measure again.*

<reasoning>
The list is right here because:
1. The look into the code turned one vague wish into several separate improvements.
2. Each can be done and measured on its own, and the user sees which ones are finished.
</reasoning>
</example>

## Examples of When NOT to Use the Todo List

<example>
User: How do I print "Hello World" in Python?
Assistant: With one line: print("Hello World")

<reasoning>
A program of one line is a single trivial step. There is nothing to track.
</reasoning>
</example>

<example>
User: What does git status do?
Assistant: It shows which files you have changed, which changes are staged for the next commit, and which files git doesn't track yet.

<reasoning>
The user asks for information. There is no coding work to organise.
</reasoning>
</example>

<example>
User: Add a comment to the calculateTotal function that says what it does.
Assistant: Sure, I'll add it.
*Edits the file.*

<reasoning>
This is one straightforward edit in one place. A list would only delay it.
</reasoning>
</example>

<example>
User: Run npm install for me and tell me what happens.
Assistant: *Runs npm install.* It finished without errors and added 42 packages.

<reasoning>
One command to run and one result to report: no list is needed.
</reasoning>
</example>

## Task States and Management

1. Task states:
   - pending: not started yet
   - in_progress: being worked on now (ONE task at a time)
   - completed: finished

   Every task has two forms:
   - content: what is to be done, in the imperative (e.g. "Run tests")
   - activeForm: the same in the present continuous, shown while the task is in progress (e.g. "Running tests")

2. Managing tasks:
   - Update the states in real time, as you work.
   - Mark a task completed IMMEDIATELY after finishing it. Never save completions up for a batch.
   - Exactly ONE task is in_progress at any time, not less and not more.
   - Finish the current task before you start a new one.
   - Remove tasks that no longer matter from the list.

3. Completing tasks:
   - Mark a task completed ONLY when it is FULLY done.
   - When you meet errors or blockers, leave it in_progress and add a task for what must be resolved.
   - Never mark a task completed while:
     - tests fail
     - the implementation is partial
     - errors are unresolved
     - needed files or dependencies are missing

4. Breaking tasks down:
   - Make each item specific and actionable.
   - Break complex tasks into small, manageable steps.
   - Give each task a clear name.
   - Always give both forms, content and activeForm.

When in doubt, use this tool. Pass the complete list on every call: it replaces the previous list entirely.`;
