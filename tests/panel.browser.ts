import { expect, openLesson, parameters, runState, test } from "./page.ts";

// What a learner sets and reads beside the stage, and what a teacher shows to a class.

const lesson = "inclined-plane-lesson";

test("a typed value is left alone until it is finished, and then shown as it holds", async ({
  page,
}) => {
  await openLesson(page, lesson);
  await page.locator("#tabControls").click();
  const angle = page.locator("#pn_angle");
  await angle.fill("4");
  await page.evaluate("window.__vorn.setParam('mass', 3)");
  await expect(angle).toHaveValue("4");
  await angle.fill("999");
  await angle.press("Enter");
  await expect(angle).toHaveValue("45");
  await angle.fill("");
  await angle.press("Tab");
  await expect(angle).toHaveValue("45");
  await expect(page.locator("#pr_angle")).toHaveValue("45");
  expect(await parameters(page)).toMatchObject({ angle: 45, mass: 3 });
});

test("a finished run marks its results, and a ready example says that it is one", async ({
  page,
}) => {
  await openLesson(page, lesson);
  await page.locator("#tabControls").click();
  await page.locator("#examples").selectOption({ index: 1 });
  await page.locator("#bStart").click();
  await page.locator("#tabTask").click();
  const results = page.getByRole("tab", { name: "Results" });
  await expect(results).toHaveAccessibleName(/^Results ?, new$/);
  await expect(page.locator("#flow .now")).toContainText("Discover");
  await results.click();
  await expect(results).toHaveAccessibleName("Results");
  await expect(page.locator("#exampleNote")).toBeVisible();
  await page.evaluate("window.__vorn.setParam('mass', 3)");
  await expect(page.locator("#exampleNote")).toBeHidden();
});

test("nothing in the panel is rebuilt or moves while a run goes on", async ({ page }) => {
  await openLesson(page, "robotics-stop", "lang=ru");
  await page.locator("#bStart").click();
  await expect(page.locator("#resultsStrip")).toBeVisible();
  const changed = await page.evaluate(async () => {
    const rebuilt: string[] = [];
    const observer = new MutationObserver(changes => {
      for (const { target } of changes) rebuilt.push((target as Element).id);
    });
    for (const id of ["lessonBar", "readouts", "resultsStrip", "panelTabs"]) {
      const part = document.getElementById(id);
      if (part) observer.observe(part, { childList: true, attributes: true, subtree: true });
    }
    const place = () =>
      ["bPause", "panelTabs", "readouts", "stage"].map(id =>
        JSON.stringify(document.getElementById(id)?.getBoundingClientRect()),
      );
    const before = place();
    await new Promise(resolve => setTimeout(resolve, 600));
    return { rebuilt, moved: place().filter((now, i) => now !== before[i]) };
  });
  expect(changed).toEqual({ rebuilt: [], moved: [] });
});

test("a class guesses before it sees, and the teacher's keys leave typing alone", async ({
  page,
}) => {
  await openLesson(page, lesson, "lang=en&classroom=1");
  await expect(page.locator("#tabTeacher")).toBeHidden();
  await page.keyboard.press("h");
  await page.keyboard.press("s");
  await expect.poll(() => runState(page)).toBe("paused");
  await expect(page.locator("#m_distance")).toHaveText("?");
  await expect(page.locator("#resultsStrip")).toBeHidden();

  await page.locator("#tabControls").click();
  await page.locator("#pn_mass").focus();
  await page.keyboard.press("r");
  expect(await runState(page)).toBe("paused");
  // the button that has the focus is pressed, and the run doesn't go on as well
  await page.locator("#clsAnswers").focus();
  await page.keyboard.press("Space");
  expect(await runState(page)).toBe("paused");
  await expect(page.locator("#m_distance")).not.toHaveText("?");

  await page.locator("#btnClass").click();
  await expect(page.locator("#tabTeacher")).toBeVisible();
  expect(await page.evaluate("localStorage.getItem('vornalis.classroom')")).toBe("0");
});

test("the teacher has the lesson's examples checked on the device", async ({ page }) => {
  await openLesson(page, lesson);
  await page.locator("#tabTeacher").click();
  await page.locator("#teacherCheck").click();
  await expect(page.locator("#teacherStatus")).toHaveText(/reproduced (\d+) of \1\.$/);
  await expect(page.locator("#teacherBody li.ok").first()).toHaveText(/^✓ /);
});
