/*
 * Shows a modal with two text fields and hands their contents to a callback. The modal is built
 * once, in the constructor, and `show` refills the same fields each time. Save and the Enter key
 * take the same path: hide, read the fields, call back. Cancel only hides.
 */
import { html } from "lit-html";
import * as webutil from "../../coreweb/qiv_webutil.js";

export interface PatientFacts {
  patient_name: string;
  patient_number: string;
}

/** Asks for the name and the number of the patient. */
export class PatientDialog {
  readonly patientNameId = webutil.getuniqueid("patientname");
  readonly patientNumberId = webutil.getuniqueid("patientnumber");
  private readonly modal = webutil.createmodal("Enter Patient Information", "modal-sm");

  constructor(onSave: (facts: PatientFacts) => unknown) {
    const { modal } = this;
    const save = () => {
      modal.hide();
      const [patient_name, patient_number] = this.findFields().map(({ value }) => value);
      onSave({ patient_name, patient_number });
    };
    const saveByEnter = (event: KeyboardEvent) => {
      // Enter also confirms a character that is being composed with an input method; that key
      // press must not save.
      if (event.key !== "Enter" || event.isComposing) return;
      event.preventDefault();
      save();
    };
    const field = (id: string, label: string) => html`
      <label class="form-label" for=${id}>${label}</label>
      <input class="form-control mb-3" type="text" autocomplete="off" id=${id} />
    `;
    const note = "All images and results stay, and belong to this patient from now on.";
    modal.body.append(
      webutil.contentNode(html`
        <div @keydown=${saveByEnter}>
          ${field(this.patientNameId, "Patient Name:")}
          ${field(this.patientNumberId, "Patient ID:")}
        </div>
        <p>${note}</p>
      `),
    );
    modal.close.remove();
    const parent = modal.footer;
    webutil.createbutton({ name: "Save", type: "success", large: true, parent, callback: save });
    webutil.createbutton({
      name: "Cancel",
      type: "danger",
      large: true,
      parent,
      callback: modal.hide,
    });
  }

  /**
   * Gives the fields in document order, name before number. `save` and `show` both rely on this
   * order, so a new input in the template changes what they read and write.
   */
  private findFields(): HTMLInputElement[] {
    return [...this.modal.body.querySelectorAll("input")];
  }

  show({ patient_name, patient_number }: PatientFacts): void {
    const [name, number] = this.findFields();
    // Overwrites whatever was typed before a Cancel.
    name.value = patient_name;
    number.value = patient_number;
    this.modal.show();
    name.select();
  }
}
